import { randomUUID } from 'node:crypto'
import { mp3 } from '../media.ts'
import { createTokens, file, json, type Reply, startTestServer, type TestRequest } from './base.ts'

/* A test server that behaves like Audiobookshelf 2.36, with the peculiarities that a client must handle. */

export type AbsTestFile = { name: string; seconds: number; ino: string; bytes: Uint8Array }
type AbsTestEpisode = {
  id: string
  title: string
  description?: string
  publishedAt: number
  audio: AbsTestFile
}
export type AbsTestItem = {
  id: string
  title: string
  author?: string
  narrator?: string
  description?: string
  subtitle?: string
  isbn?: string
  series?: { name: string; sequence: string }
  hasCover?: boolean
  isMissing?: boolean
  updatedAt: number
  files: AbsTestFile[]
  /** The size of the item's ebook. */
  ebookBytes?: number
  chapters?: { start: number; end: number; title: string }[]
  /** Makes the item a podcast show. */
  episodes?: AbsTestEpisode[]
}
type AbsEdit = { metadata?: { authors?: { name: string }[]; series?: AbsTestItem['series'][] } }
type Progress = {
  currentTime: number
  duration: number
  progress: number
  isFinished: boolean
  lastUpdate: number
}

export const ABS_ACCOUNT = { username: 'reader', password: 'right-password' }
const FRAME_SECONDS = 0.036
const FINISH_MARGIN_SECONDS = 10
const ADDED_AT = Date.UTC(2024, 4, 1)
const WEBP_COVER: Reply = {
  headers: { 'content-type': 'image/webp', 'transfer-encoding': 'chunked' },
  body: Buffer.from('UklGRiIAAABXRUJQVlA4IBYAAAAwAQCdASoBAAEADsD+JaQAA3AAAAAA', 'base64'),
}
const MOST_SIGN_INS = 40

let lastIno = 3_000_000
/** Returns a playable MP3 with a new inode number, like a file that was added on the server's disk. */
export const absFile = (name: string, seconds: number): AbsTestFile => ({
  name,
  seconds,
  ino: String(++lastIno),
  bytes: mp3(Array.from({ length: Math.round(seconds / FRAME_SECONDS) }, () => 32)),
})

const text = (status: number, body: string): Reply => ({ status, body })
const sum = (numbers: number[]) => numbers.reduce((total, number) => total + number, 0)
const filesOf = ({ files, episodes }: AbsTestItem) => episodes?.map(({ audio }) => audio) ?? files

/** The ETag is weak, so a resumed download can only check by the date that the file is unchanged. */
function audioReply(request: TestRequest, { bytes, ino }: AbsTestFile): Reply {
  const modified = new Date(ADDED_AT + Number(ino) * 1000).toUTCString()
  const { 'if-range': version = modified, range, ...others } = request.headers
  const reply = file(
    { ...request, headers: { ...others, ...(version === modified && { range }) } },
    bytes,
    'audio/mpeg',
  )
  return { ...reply, headers: { ...reply.headers, etag: `W/"${ino}"`, 'last-modified': modified } }
}

const audioFileRecord = ({ name, ino, seconds, bytes }: AbsTestFile, at = 0) => ({
  index: at + 1,
  ino,
  metadata: { filename: name, ext: '.mp3', size: bytes.length },
  exclude: false,
  duration: seconds,
  mimeType: 'audio/mpeg',
})

const episodeRecord = ({ audio, ...episode }: AbsTestEpisode) => ({
  ...Object.fromEntries(
    ['guid', 'season', 'episodeType', 'description', 'enclosure'].map((name) => [name, null]),
  ),
  ...episode,
  chapters: [],
  audioFile: audioFileRecord(audio),
  duration: audio.seconds,
})

function itemRecord(
  item: AbsTestItem,
  { expanded, inSeries = false }: { expanded: boolean; inSeries?: boolean },
) {
  const { id, title, author = '', description = null, series, files, episodes } = item
  const media = episodes
    ? {
        metadata: { title, author, description, feedUrl: null, type: 'episodic', explicit: false },
        numEpisodes: episodes.length,
        ...(expanded && { episodes: episodes.map(episodeRecord) }),
      }
    : {
        metadata: {
          title,
          description,
          subtitle: item.subtitle ?? null,
          isbn: item.isbn ?? null,
          authorName: author,
          narratorName: item.narrator ?? '',
          seriesName: series ? `${series.name} #${series.sequence}` : '',
          ...(expanded && { authors: author ? [{ name: author }] : [] }),
          ...(expanded && { series: series ? [series] : [] }),
          // A list that is filtered by series contains the record itself, not a list
          ...(inSeries && { series }),
        },
        numAudioFiles: files.length,
        duration: sum(files.map(({ seconds }) => seconds)),
        ...(expanded && { audioFiles: files.map(audioFileRecord), chapters: item.chapters ?? [] }),
      }
  return {
    id,
    addedAt: ADDED_AT,
    updatedAt: item.updatedAt,
    isMissing: item.isMissing ?? false,
    mediaType: episodes ? 'podcast' : 'book',
    media: {
      ...media,
      coverPath: item.hasCover ? `/metadata/items/${id}/cover.png` : null,
      size: sum(filesOf(item).map(({ bytes }) => bytes.length)) + (item.ebookBytes ?? 0),
    },
  }
}

/** Applies progress by the server's own rules, two of which ignore values. */
function applyProgress(held: Progress | undefined, sent: Partial<Progress>): Progress {
  const next = {
    currentTime: 0,
    duration: 0,
    progress: 0,
    isFinished: false,
    lastUpdate: 0,
    ...held,
    ...sent,
  }
  if (!held) return { ...next, lastUpdate: Date.now() }
  if (sent.isFinished === false && held.isFinished) return { ...next, currentTime: 0, progress: 0 }
  if (sent.isFinished !== undefined) next.progress = held.progress
  const nearEnd = next.duration > 0 && next.duration - next.currentTime < FINISH_MARGIN_SECONDS
  const isFinished = nearEnd || sent.isFinished === true
  return { ...next, isFinished, progress: isFinished ? 1 : next.progress }
}

function pageOf<Entry>(entries: Entry[], { query }: TestRequest) {
  const limit = Number(query.get('limit')) || entries.length
  const start = Number(query.get('page')) * limit
  return { results: entries.slice(start, start + limit), total: entries.length }
}

/** Filters by author or series, whose ids are their names. */
const FILTERS: Record<string, (item: AbsTestItem) => string | undefined> = {
  authors: (item) => item.author,
  narrators: (item) => item.narrator,
  series: (item) => item.series?.name,
}

export async function startAudiobookshelf() {
  const tokens = createTokens('abs')
  const items = new Map<string, AbsTestItem>()
  const progress = new Map<string, Progress>()
  const permissions = { download: true, update: false, upload: false }
  const session = { acceptsOldTokens: true }

  let signIns = 0

  const itemsOf = (libraryId?: string) =>
    [...items.values()].filter(({ episodes }) => !!episodes === (libraryId === 'podcasts'))
  const valuesOf = (group: string) =>
    [...Map.groupBy(itemsOf('books'), FILTERS[group]!)].flatMap(([name, books]) =>
      name ? [{ id: name, name, books }] : [],
    )
  const authors = () =>
    valuesOf('authors').map(({ id, name, books }) => ({ id, name, numBooks: books.length }))

  const signedIn = (answer: (request: TestRequest) => Reply) => (request: TestRequest) =>
    tokens.accepts(request.bearer ?? request.query.get('token')) ? answer(request) : text(401, 'Unauthorized')
  const ofItem = (answer: (item: AbsTestItem, request: TestRequest) => Reply) =>
    signedIn((request) => {
      const item = items.get(request.params.id!)
      return item ? answer(item, request) : text(404, 'Not Found')
    })

  const userDefaultLibraryId = randomUUID()
  /** The account, which the administrator can rename. */
  const user = { id: 'reader-id', ...ABS_ACCOUNT }
  /** The users' ids, by token. */
  const owners = new Map<string, string>()
  const server = await startTestServer({
    'GET /healthcheck': () => text(200, 'OK'),
    'GET /ping': () => json({ success: true }),
    'POST /login'(request) {
      if (++signIns > MOST_SIGN_INS) return json({ error: 'Too many authentication requests' }, 429)
      const { username, password } = request.json<typeof ABS_ACCOUNT>()
      if (username !== user.username || password !== user.password) return text(401, 'Unauthorized')
      const token = session.acceptsOldTokens ? tokens.issue() : 'no-longer-accepted'
      const accessToken = tokens.issue()
      for (const issued of [token, accessToken]) owners.set(issued, user.id)
      return json({
        user: { id: user.id, username, token, accessToken, permissions },
        userDefaultLibraryId,
      })
    },
    'POST /api/authorize': signedIn(({ bearer = '' }) =>
      json({ user: { id: owners.get(bearer) ?? user.id, permissions }, userDefaultLibraryId }),
    ),
    'GET /api/libraries': signedIn(() =>
      json({
        libraries: [
          { id: 'books', name: 'Books', mediaType: 'book' },
          { id: 'podcasts', name: 'Podcasts', mediaType: 'podcast' },
        ],
      }),
    ),
    'GET /api/libraries/:library/items': signedIn((request) => {
      const [group, value] = request.query.get('filter')?.split('.') ?? []
      const wanted = Buffer.from(value ?? '', 'base64').toString()
      const listed = itemsOf(request.params.library).filter(
        (item) => !group || FILTERS[group]?.(item) === wanted,
      )
      const { results, total } = pageOf(listed, request)
      return json({
        results: results.map((item) => itemRecord(item, { expanded: false, inSeries: group === 'series' })),
        total,
      })
    }),
    'GET /api/libraries/:library/series': signedIn((request) =>
      json(
        pageOf(
          valuesOf('series').map((series) => ({ ...series, books: series.books.map(({ id }) => ({ id })) })),
          request,
        ),
      ),
    ),
    'GET /api/libraries/:library/authors': signedIn(() => json({ authors: authors() })),
    'GET /api/libraries/:library/search': signedIn(() => json({ book: [], authors: authors() })),
    'GET /api/libraries/:library/filterdata': signedIn(() =>
      json({
        genres: [],
        series: valuesOf('series').map(({ id, name }) => ({ id, name })),
        narrators: valuesOf('narrators').map(({ name }) => name),
      }),
    ),
    'GET /api/authors/:id': signedIn(({ params: { id } }) =>
      json({ id, name: id, imagePath: null, description: ` About ${id}. ` }),
    ),
    'GET /api/items/:id': ofItem((item) => json(itemRecord(item, { expanded: true }))),
    'GET /api/items/:id/cover': ({ params }) =>
      items.get(params.id!)?.hasCover ? WEBP_COVER : text(404, 'Not Found'),
    'PATCH /api/items/:id/media': ofItem((item, request) => {
      if (!permissions.update) return text(403, 'Forbidden')
      const { authors: names, series, ...fields } = request.json<AbsEdit>().metadata ?? {}
      Object.assign(item, fields, names && { author: names[0]?.name }, series && { series: series[0] })
      item.updatedAt = ++lastUpdate
      return json({ updated: true })
    }),
    'POST /api/items/:id/cover': ofItem((item, { body }) => {
      if (!permissions.update || !permissions.upload) return text(403, 'Forbidden')
      if (!/name="cover"; filename="[^"]*\.(png|jpe?g|webp)"/i.test(body.toString('latin1')))
        return text(400, 'Invalid image type  (Supported: png,jpg,jpeg,webp)')
      Object.assign(item, { hasCover: true, updatedAt: ++lastUpdate })
      return json({ success: true })
    }),
    'GET /api/items/:id/file/:ino': ofItem((item, request) => {
      const found = !item.isMissing && filesOf(item).find(({ ino }) => ino === request.params.ino)
      return found ? audioReply(request, found) : text(404, 'Not Found')
    }),
    // For the id of a show, returns the position in one of its episodes
    'GET /api/me/progress/:id': ofItem(({ id, episodes }) =>
      progress.has(id)
        ? json({ episodeId: episodes?.[0]?.id ?? null, ...progress.get(id) })
        : text(404, 'Not Found'),
    ),
    'PATCH /api/me/progress/:id': ofItem(({ id, episodes }, request) => {
      if (episodes) return text(400, 'Library item is not a book')
      progress.set(id, applyProgress(progress.get(id), request.json()))
      return text(200, 'OK')
    }),
  })

  let lastUpdate = ADDED_AT
  return {
    ...server,
    tokens,
    items,
    progress,
    permissions,
    session,
    user,
    /** Adds an item, or changes the one with this id. */
    put(item: Partial<AbsTestItem> & { id: string }): void {
      items.set(item.id, {
        title: item.id,
        files: [],
        ...items.get(item.id),
        ...item,
        updatedAt: ++lastUpdate,
      })
    },
  }
}
