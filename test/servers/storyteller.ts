import { createHash, randomUUID } from 'node:crypto'
import { zipSync } from 'fflate'
import type { BookFormat } from '#app/database/schema.ts'
import type { StorytellerBook } from '#app/services/storyteller/book-record.ts'
import type { Epub } from '../epub.ts'
import { png } from '../media.ts'
import {
  createTokens,
  file,
  formParts,
  json,
  redirect,
  type Reply,
  startTestServer,
  type TestRequest,
} from './base.ts'

type Track = { href: string; title?: string; duration: number; type?: string; bytes: Uint8Array }
type NewBook = Partial<
  Pick<StorytellerBook, 'uuid' | 'id' | 'description' | 'status' | 'identifiers' | 'rating' | 'createdAt'>
> & {
  title: string
  authors?: string[]
  narrators?: string[]
  series?: { name: string; position: number }[]
  tags?: string[]
  /** An EPUB's files or its bytes. A book without any format has an ebook that can't be downloaded. */
  ebook?: Epub | Uint8Array
  readaloud?: Epub | Uint8Array
  audiobook?: Track[]
}
type Position = { locator: unknown; timestamp: number }

export function zip(files: Epub | Uint8Array): Uint8Array {
  if (ArrayBuffer.isView(files)) return files
  const entries = Object.entries(files).map(([path, content]) => [path, new Uint8Array(Buffer.from(content))])
  return zipSync(Object.fromEntries(entries), { level: 0 })
}

function audioManifest(bookTitle: string, tracks: Track[]) {
  const readingOrder = tracks.map(({ href, title, duration, type = 'audio/wav' }) => ({
    href,
    title,
    duration,
    type,
  }))
  const toc = tracks.map(({ href, title }) => ({ href, title: title ?? href }))
  return { metadata: { title: bookTitle }, links: [], readingOrder, toc }
}

/** Returns the short-lived token of a browser sign-in, whose subject is the user name. */
const appToken = (sub: string) =>
  [{ alg: 'none' }, { sub }, randomUUID()]
    .map((part) => Buffer.from(JSON.stringify(part)).toString('base64url'))
    .join('.')

const signInPage = {
  headers: { 'content-type': 'text/html' },
  body: `<!doctype html><title>Sign in</title><form method="post" action="/login">
    <label>Username <input name="username"></label> <label>Password <input name="password" type="password"></label>
    <button>Sign in</button></form>`,
}

/** Starts a Storyteller test server with one account. Tests read and change its state directly. */
export async function startStoryteller({ username = 'reader', password = 'right-password' } = {}) {
  const tokens = createTokens()
  const appTokens = createTokens()
  const books = new Map<string, StorytellerBook>()
  const positions = new Map<string, Position>()
  /** The archives, by "<book uuid> <format>". */
  const archives = new Map<string, Uint8Array>()
  const tracks = new Map<string, Track[]>()
  const permissions = { bookCreate: true, bookUpdate: true, bookProcess: true }
  const user = { id: 'reader-id', username, permissions }

  // A name keeps its uuid while the server runs
  const salt = randomUUID()
  const named = (kind: string, name: string) => ({
    uuid: createHash('md5')
      .update(salt + kind + name)
      .digest('hex'),
    name,
  })
  const person = (name: string) => ({ ...named('creator', name), fileAs: name })
  const statuses = ['To read', 'Reading', 'Read'].map((name) => named('status', name))

  function addBook({
    authors = ['Ada Abbott'],
    narrators = [],
    series = [],
    tags = [],
    ebook,
    readaloud,
    audiobook,
    ...fields
  }: NewBook): StorytellerBook {
    const { uuid = randomUUID(), title } = fields
    const asset = (format: BookFormat, files: Epub | Uint8Array) => {
      const bytes = zip(files)
      archives.set(`${uuid} ${format}`, bytes)
      return {
        uuid: randomUUID(),
        fileSize: bytes.length,
        filepath: `/library/${title}${format === 'audiobook' ? '' : '.epub'}`,
      }
    }
    const audioAsset = (audio: Track[]) => {
      tracks.set(uuid, audio)
      const files = Object.fromEntries(audio.map(({ href, bytes }) => [href, bytes]))
      const duration = audio.reduce((sum, track) => sum + track.duration, 0)
      return {
        ...asset('audiobook', {
          ...files,
          'manifest.audiobook-manifest': JSON.stringify(audioManifest(title, audio)),
        }),
        duration,
      }
    }
    const listedOnly = readaloud || audiobook ? null : { uuid: randomUUID(), fileSize: 1000 }
    const book: StorytellerBook = {
      language: 'en',
      createdAt: '2026-01-01 00:00:00',
      updatedAt: '2026-01-01 00:00:00',
      status: statuses[0],
      ...fields,
      uuid,
      authors: authors.map(person),
      narrators: narrators.map(person),
      creators: [],
      series: series.map(({ name, position }, at) => ({
        ...named('series', name),
        position,
        featured: at === 0,
      })),
      tags: tags.map((name) => named('tag', name)),
      ebook: ebook ? asset('ebook', ebook) : listedOnly,
      audiobook: audiobook ? audioAsset(audiobook) : null,
      readaloud: readaloud ? { ...asset('readaloud', readaloud), status: 'ALIGNED' } : null,
    }
    books.set(uuid, book)
    return book
  }

  /** Changes only the fields in "fields". */
  function applyEdit(book: StorytellerBook, request: TestRequest) {
    const parts = formParts(request)
    const texts = (wanted: string) =>
      parts.flatMap(({ name, bytes }) => (name === wanted ? bytes.toString() : []))
    for (const field of texts('fields')) {
      const values = texts(field).map((text) => JSON.parse(text))
      if (field === 'authors' || field === 'narrators') book[field] = values.map(person)
      else if (field === 'series')
        book.series = values.map((one) => ({ ...named('series', one.name), ...one }))
      else if (field === 'tags') book.tags = values.map((name) => named('tag', name))
      else if (field !== 'creators' && field !== 'identifiers') Object.assign(book, { [field]: values[0] })
    }
    return Object.assign(book, { updatedAt: new Date().toISOString() })
  }

  const notFound = json({ message: 'Not found' }, 404)
  const refused = json({ message: 'Not authenticated' }, 401)
  const session = () => json({ access_token: tokens.issue(), token_type: 'bearer', expires_in: 2_592_000 })
  /** Makes a route require a sign-in: a bearer token, or the cookie that players send. */
  const signedIn = (handler: (request: TestRequest) => Reply) => (request: TestRequest) =>
    tokens.accepts(request.bearer ?? /st_token=([^;]+)/.exec(request.headers.cookie ?? '')?.[1])
      ? handler(request)
      : refused
  const ofBook = (handler: (book: StorytellerBook, request: TestRequest) => Reply) =>
    signedIn((request) => {
      const book = books.get(request.params.id ?? '')
      return book ? handler(book, request) : notFound
    })
  const isPassword = ({ body }: TestRequest) => {
    const form = new URLSearchParams(body.toString())
    return (
      (form.get('usernameOrEmail') ?? form.get('username')) === username && form.get('password') === password
    )
  }

  const addressWithToken = () => `storyteller://settings?token=${appTokens.issue(appToken(username))}`
  const server = await startTestServer({
    'GET /api/health': () => json({ status: 'ok' }),
    'POST /api/v2/token': (request) =>
      isPassword(request) ? session() : json({ message: 'Incorrect username or password' }, 401),
    'GET /api/v2/token/app': ({ headers }) =>
      // Whoever has signed in with this browser isn't asked again
      headers.cookie?.includes('session=') ? redirect(addressWithToken()) : signInPage,
    'POST /login': (request) =>
      isPassword(request)
        ? { status: 302, headers: { location: addressWithToken(), 'set-cookie': 'session=1; Max-Age=9999' } }
        : redirect('/api/v2/token/app'),
    'POST /api/v2/token/app': (request) =>
      appTokens.accepts(request.json<{ token: string }>().token) ? session() : refused,
    'GET /api/v2/validate': signedIn(() => json('ok')),
    'GET /api/v2/user': signedIn(() => json(user)),
    'GET /api/v2/statuses': signedIn(() => json(statuses)),
    'GET /api/v2/settings/maxUploadChunkSize': signedIn(() => json({ maxUploadChunkSize: 1_000_000 })),

    'GET /api/v2/books': signedIn(() => json([...books.values()])),
    'GET /api/v2/books/:id': ofBook((book) => json(book)),
    'GET /api/v2/identifiers': signedIn(() => json([])),
    'PUT /api/v2/books/:id': ofBook((book, request) => json(applyEdit(book, request))),
    'POST /api/v2/books/merge': signedIn((request) => {
      const { from, update } = request.json<{ from: string[]; update: Partial<StorytellerBook> }>()
      const [kept, ...others] = from.flatMap((uuid) => books.get(uuid) ?? [])
      if (!kept) return notFound
      for (const other of others) {
        kept.ebook ??= other.ebook
        kept.audiobook ??= other.audiobook
        books.delete(other.uuid)
      }
      return json(Object.assign(kept, update))
    }),
    'PUT /api/v2/books/:id/status': ofBook((book, request) => {
      book.status = statuses.find(({ uuid }) => uuid === request.json<{ status: string }>().status)
      return { status: 204 }
    }),
    'GET /api/v2/books/:id/cover': ofBook(({ title }, request) => {
      const [red = 0, green = 0, blue = 0] = createHash('md5').update(title).digest()
      return file(
        request,
        png(60, request.query.has('audio') ? 60 : 90, [red, green, blue], [blue, red, green]),
        'image/png',
      )
    }),
    'GET /api/v2/books/:id/files': ofBook(({ uuid }, request) => {
      const format = request.query.get('format')
      const bytes = archives.get(`${uuid} ${format}`)
      return bytes
        ? file(request, bytes, format === 'audiobook' ? 'application/audiobook+zip' : 'application/epub+zip')
        : notFound
    }),
    'GET /api/v2/books/:id/listen/*path': ofBook(({ uuid, title }, request) => {
      const audio = tracks.get(uuid)
      if (audio && request.params.path === 'manifest.json') return json(audioManifest(title, audio))
      const track = audio?.find(({ href }) => href === request.params.path)
      return track ? file(request, track.bytes, track.type ?? 'audio/wav') : notFound
    }),

    'GET /api/v2/books/:id/positions': ofBook(({ uuid }) =>
      positions.has(uuid) ? json(positions.get(uuid)) : notFound,
    ),
    'POST /api/v2/books/:id/positions': ofBook(({ uuid }, request) => {
      const position = request.json<Position>()
      if (position.timestamp < (positions.get(uuid)?.timestamp ?? 0))
        return json({ message: 'A newer position exists' }, 409)
      positions.set(uuid, position)
      return { status: 204 }
    }),
  })

  return {
    ...server,
    username,
    user,
    password,
    tokens,
    books,
    positions,
    archives,
    permissions,
    addBook,
    signedIn,
    ofBook,
  }
}
export type StorytellerServer = Awaited<ReturnType<typeof startStoryteller>>
