import type { IncomingMessage, ServerResponse } from 'node:http'
import { Provider } from 'oidc-provider'
import { json, startTestServer } from './base.ts'

const CLIENT_ID = 'test-client'
const SCOPES = ['read:me:content', 'read:catalog', 'read:library', 'write:library', 'write:reviews']

type Edition = { id: number; asin?: string; isbn_13?: string; pages?: number; audio_seconds?: number }
type CatalogBook = {
  id: number
  title: string
  authors?: string[]
  pages?: number
  /** The length of its audio edition. */
  audio_seconds?: number
  year?: number
  subtitle?: string
  editions?: Edition[]
}
/** An entry or a reading, with its fields as they are sent. */
type Row = Record<string, unknown> & { id: number }
type Variables = {
  id: number
  book: number
  q: string
  v: string[]
  ids?: number[]
  object: object
  read: object
}

/**
 * Starts a test server like Hardcover with one user: a real OAuth server whose refresh tokens work only once, and the
 * GraphQL documents that the app sends.
 */
export async function startHardcover(catalog: CatalogBook[] = []) {
  const server = await startTestServer()
  const state = {
    catalog,
    entries: [] as Row[],
    reads: [] as Row[],
    /** The names of the mutations so far. */
    mutations: [] as string[],
    userId: 7,
    /** The user's answer on the sign-in page. */
    allowsSignIn: true,
    tokenLifeSeconds: 3600,
    remainingRequests: 60,
  }

  const oauth = new Provider(server.url, {
    clients: [
      {
        client_id: CLIENT_ID,
        application_type: 'native',
        token_endpoint_auth_method: 'none',
        grant_types: ['authorization_code', 'refresh_token'],
        redirect_uris: ['dididevidozur://oauth/hardcover'],
      },
    ],
    scopes: ['openid', 'offline_access', ...SCOPES],
    issueRefreshToken: () => true,
    findAccount: (_, accountId) => ({ accountId, claims: () => ({ sub: accountId }) }),
    ttl: {
      AccessToken: () => state.tokenLifeSeconds,
      RefreshToken: 3600,
      Grant: 3600,
      Interaction: 600,
      Session: 3600,
    },
    features: { revocation: { enabled: true }, devInteractions: { enabled: false } },
  })
  const grantIds: string[] = []
  async function answerSignIn(request: IncomingMessage, response: ServerResponse) {
    if (!state.allowsSignIn) return oauth.interactionFinished(request, response, { error: 'access_denied' })
    const grant = new oauth.Grant({ accountId: 'reader', clientId: CLIENT_ID })
    grant.addOIDCScope(SCOPES.join(' '))
    const grantId = await grant.save()
    grantIds.push(grantId)
    return oauth.interactionFinished(request, response, {
      login: { accountId: 'reader' },
      consent: { grantId },
    })
  }
  server.mount('/interaction', answerSignIn)
  for (const prefix of ['/.well-known', '/auth', '/token']) server.mount(prefix, oauth.callback())

  let lastId = 100
  const insert = (rows: Row[], fields: object) => {
    rows.push({ ...fields, id: ++lastId })
    return { id: lastId }
  }
  const update = (rows: Row[], { id, object }: Variables) => {
    const row = rows.find((each) => each.id === id)
    return row ? { id: Object.assign(row, object).id } : { error: 'Not found' }
  }
  const editions = () =>
    catalog.flatMap((book) =>
      (book.editions ?? []).map((edition) => ({ ...edition, book_id: book.id, book })),
    )
  const readsOf = (entryId: number) => state.reads.filter((read) => read['user_book_id'] === entryId)

  /** The answers, by the first field of the document. */
  const resolvers: Record<string, (variables: Variables, query: string) => unknown> = {
    me: ({ id, book }) => [
      {
        id: state.userId,
        username: 'reader',
        name: 'Ada Reader',
        image: null,
        account_privacy_setting_id: 2,
        user_books: state.entries
          .filter((entry) => entry.id === id || entry['book_id'] === book)
          .map((entry) => ({
            ...entry,
            review_raw: entry['review_markdown'],
            user_book_reads: readsOf(entry.id).filter((read) => read['finished_at']),
          })),
      },
    ],
    editions: ({ v, ids }, query) =>
      editions().filter((edition) =>
        ids
          ? ids.includes(edition.id)
          : v.includes(edition[query.includes('{ asin:') ? 'asin' : 'isbn_13'] ?? ''),
      ),
    books: ({ id }) =>
      catalog
        .filter((book) => book.id === id)
        .map((book) => ({ ...book, contributions: book.authors?.map((name) => ({ author: { name } })) })),
    editions_by_pk: ({ id }) => editions().find((edition) => edition.id === id) ?? null,
    books_by_pk({ id }) {
      const book = catalog.find((each) => each.id === id)
      return book
        ? {
            ...book,
            default_audio_edition: { audio_seconds: book.audio_seconds },
            release_year: book.year,
            contributions: book.authors?.map((name) => ({ author: { name } })),
          }
        : null
    },
    search: ({ q }) => ({
      results: {
        hits: catalog
          .filter(({ title }) => q.includes(title.split(':', 1)[0]!))
          .map(({ id, title, authors, year }) => ({
            document: { id: String(id), title, author_names: authors, release_year: year, has_ebook: true },
          })),
      },
    }),
    user_book_reads: ({ id }) => readsOf(id).toReversed(),
    insert_user_book: ({ object }) => insert(state.entries, object),
    update_user_book(variables) {
      const answer = update(state.entries, variables)
      const entry = state.entries.find(({ id }) => id === variables.id)
      // A book that becomes "Read" ends its reading
      if (entry?.['status_id'] === 3)
        for (const read of readsOf(entry.id)) read['finished_at'] ??= entry['last_read_date']
      return answer
    },
    delete_user_book({ id }) {
      state.entries = state.entries.filter((entry) => entry.id !== id)
      return { id }
    },
    insert_user_book_read: ({ id, read }) => insert(state.reads, { ...read, user_book_id: id }),
    update_user_book_read: (variables) => update(state.reads, variables),
  }

  server.route('POST /v1/graphql', async (request) => {
    if (!(await oauth.AccessToken.find(request.bearer ?? '')))
      return json({ error: 'Unable to verify token' }, 401)
    const { query, variables } = request.json<{ query: string; variables: Variables }>()
    const field = /\{\s*(\w+)/.exec(query)?.[1] ?? ''
    const resolve = resolvers[field]
    if (!resolve) return json({ errors: [{ message: `field '${field}' not found` }] })
    if (query.startsWith('mutation')) state.mutations.push(field)
    // A document can also ask whether a book exists
    const book = query.includes('books_by_pk(id: $book)') && {
      books_by_pk: resolvers.books_by_pk!({ ...variables, id: variables.book }, query),
    }
    const reply = json({ data: { [field]: resolve(variables, query), ...book } })
    return {
      ...reply,
      headers: { ...reply.headers, ratelimit: `"minute";r=${state.remainingRequests};t=30` },
    }
  })

  return {
    ...server,
    state,
    /** The host's settings that make the app use this server. */
    env: { LECTERN_HARDCOVER_API: server.url, LECTERN_HARDCOVER_CLIENT_ID: CLIENT_ID },
    /** Simulates that the user revokes the app's access on the site. */
    async revokeAccess(): Promise<void> {
      for (const id of grantIds)
        await Promise.all([oauth.AccessToken.revokeByGrantId(id), oauth.RefreshToken.revokeByGrantId(id)])
    },
  }
}
