import { png, mp3 } from '../media.ts'
import { createTokens, file, json, type Reply, startTestServer, type TestRequest } from './base.ts'

/* A test server for the Plex account service, its sign-in page and one media server, all at one address. */

type Track = {
  ratingKey: string
  title: string
  index: number
  parentIndex?: number
  duration: number
  bytes: Uint8Array
  Chapter?: { tag: string; startTimeOffset: number }[]
  viewOffset?: number
  lastViewedAt?: number
}
type Album = {
  ratingKey: string
  title: string
  parentTitle?: string
  section: string
  updatedAt: number
  addedAt?: number
  lastViewedAt?: number
  viewedLeafCount?: number
  Mood?: { tag: string }[]
  tracks: Track[]
}

export const PLEX_MACHINE = 'den-machine'
export const PLEX_MEMBER_PIN = '4321'
const FRAME_SECONDS = 0.036
const LONG_AGO = Date.UTC(2024, 4, 1) / 1000
const COVER = png(120, 120, [140, 60, 30], [230, 190, 80])
const MEMBERS = [
  { id: 1, title: 'Ida', protected: true, restricted: false },
  { id: 2, title: 'Tom', protected: false, restricted: true },
]
const SECTIONS = [
  { key: '1', title: 'Audiobooks', type: 'artist' },
  { key: '2', title: 'Films', type: 'movie' },
  { key: '3', title: 'Lectures', type: 'artist' },
]
const SIGN_IN_FORM = `<!doctype html><title>Plex</title>
  <button onclick="fetch('/approve' + location.hash.slice(1), { method: 'POST' })">Sign in</button>`

let lastKey = 5000
/** Returns a track with a playable MP3. `chapters` maps names to their starts in seconds. */
export const plexTrack = (
  title: string,
  index: number,
  seconds: number,
  chapters?: Record<string, number>,
): Track => ({
  ratingKey: String(++lastKey),
  title,
  index,
  duration: seconds * 1000,
  bytes: mp3(Array.from({ length: Math.round(seconds / FRAME_SECONDS) }, () => 32)),
  Chapter:
    chapters && Object.entries(chapters).map(([tag, start]) => ({ tag, startTimeOffset: start * 1000 })),
})

const container = (content: object) => json({ MediaContainer: content })
const albumRecord = ({ tracks, section: _section, ...album }: Album) => ({
  addedAt: LONG_AGO,
  ...album,
  type: 'album',
  thumb: `/library/metadata/${album.ratingKey}/thumb/1`,
  leafCount: tracks.length,
})
/** Returns the records of an album's tracks. Lists don't contain the chapter marks and the streams. */
const trackRecords = (album: Album, Stream?: object[]) =>
  album.tracks.map(({ bytes, Chapter: _marks, ...track }) => ({
    ...track,
    type: 'track',
    parentRatingKey: album.ratingKey,
    parentTitle: album.title,
    parentThumb: albumRecord(album).thumb,
    grandparentTitle: album.parentTitle,
    Media: [
      {
        Part: [
          {
            key: `/library/parts/${track.ratingKey}/1/file.mp3`,
            file: `/books/${track.title}.mp3`,
            size: bytes.length,
            Stream,
          },
        ],
      },
    ],
  }))

export async function startPlex() {
  const accountTokens = createTokens('account')
  /** The tokens of members other than the account's owner. */
  const memberTokens = new Map<string, string>()
  const serverTokens = createTokens('server')
  const albums = new Map<string, Album>()
  const sections = structuredClone(SECTIONS)
  const pins: { id: number; code: string; clientIdentifier: string; authToken: string | null }[] = []
  /** The addresses that the account lists for the server. */
  const addresses: string[] = []
  const findTrack = (key: string | null | undefined) =>
    [...albums.values()].flatMap(({ tracks }) => tracks).find(({ ratingKey }) => ratingKey === key)

  const guardedBy =
    (tokens: typeof serverTokens) => (answer: (request: TestRequest) => Reply) => (request: TestRequest) =>
      tokens.accepts(request.query.get('X-Plex-Token') ?? String(request.headers['x-plex-token']))
        ? answer(request)
        : { status: 401 }
  const account = guardedBy(accountTokens)
  const media = guardedBy(serverTokens)

  function listSection({ params, query }: TestRequest): Reply {
    if (!sections.some(({ key }) => key === params.key)) return { status: 404 }
    const artist = query.get('artist.id')
    const listed = [...albums.values()].filter(
      ({ section, parentTitle }) => section === params.key && (!artist || parentTitle === artist),
    )
    if (query.get('sort') === 'updatedAt:desc') listed.sort((a, b) => b.updatedAt - a.updatedAt)
    const artists = [...Map.groupBy(listed, ({ parentTitle }) => parentTitle ?? '[Unknown Artist]')].map(
      ([title, own]) => ({ ratingKey: title, title, type: 'artist', childCount: own.length }),
    )
    const byType: Record<string, object[]> = {
      9: listed.map(albumRecord),
      10: listed.flatMap((album) => trackRecords(album)),
    }
    const items = byType[query.get('type') ?? ''] ?? artists
    const start = Number(query.get('X-Plex-Container-Start'))
    const page = items.slice(start, start + Number(query.get('X-Plex-Container-Size') ?? items.length))
    return container({ totalSize: items.length, ...(page.length && { Metadata: page }) })
  }

  function describe({ params: { key = '' }, query }: TestRequest) {
    const album = albums.get(key)
    const tracks = [...albums.values()]
      .flatMap((each) => trackRecords(each, [{ streamType: 2, loudness: '-14.50' }]))
      .filter(({ ratingKey }) => key.split(',').includes(ratingKey))
    const marks = query.has('includeChapters') && { Chapter: findTrack(key)?.Chapter }
    const items = album ? [albumRecord(album)] : tracks.map((track) => ({ ...track, ...marks }))
    return items.length ? container({ Metadata: items }) : { status: 404 }
  }

  function keepPlace(key: string | null, time: string | null): Reply {
    const track = findTrack(key)
    if (track) Object.assign(track, { viewOffset: Number(time), lastViewedAt: Math.floor(Date.now() / 1000) })
    return { status: track ? 200 : 404 }
  }

  const server = await startTestServer({
    'POST /api/v2/pins'({ headers }) {
      const id = pins.length + 1
      pins.push({
        id,
        code: `code-${id}`,
        clientIdentifier: String(headers['x-plex-client-identifier']),
        authToken: null,
      })
      return json(pins.at(-1), 201)
    },
    'GET /api/v2/pins/:id'({ params, headers }) {
      const pin = pins[Number(params.id) - 1]
      return pin?.clientIdentifier === headers['x-plex-client-identifier'] ? json(pin) : { status: 404 }
    },
    'GET /auth': () => ({ headers: { 'content-type': 'text/html' }, body: SIGN_IN_FORM }),
    'POST /approve'({ query }) {
      const pin = pins.find(
        ({ code, clientIdentifier }) =>
          code === query.get('code') && clientIdentifier === query.get('clientID'),
      )
      if (pin) pin.authToken = accountTokens.issue()
      return { status: pin ? 204 : 404 }
    },
    'GET /api/v2/user': account(({ headers }) => {
      const member = memberTokens.get(String(headers['x-plex-token']))
      return json(
        member ? { id: Number(member), username: '' } : { id: 1, username: 'ida', email: 'ida@example.org' },
      )
    }),
    'GET /api/v2/home/users': account(() => json({ users: MEMBERS })),
    'POST /api/home/users/:id/switch': account(({ params: { id = '' }, query }) => {
      if (id === '1' && query.get('pin') !== PLEX_MEMBER_PIN) return { status: 401 }
      const token = accountTokens.issue()
      if (id !== '1') memberTokens.set(token, id)
      return { body: `<user uuid="77" id="${id}" username="" authenticationToken="${token}"/>` }
    }),
    'GET /api/v2/resources': account((): Reply =>
      json([
        { name: 'Phone', clientIdentifier: 'phone', provides: 'client,player' },
        {
          name: 'Den',
          clientIdentifier: PLEX_MACHINE,
          provides: 'server',
          owned: true,
          accessToken: serverTokens.issue(`server-token-${generation}`),
          connections: addresses.map((uri) => ({ uri, local: true })),
        },
      ]),
    ),

    'GET /identity': () => ({ body: `<MediaContainer machineIdentifier="${PLEX_MACHINE}"/>` }),
    'GET /library/sections': media(() => container({ Directory: sections })),
    'GET /library/sections/:key/all': media(listSection),
    'GET /library/sections/:key/:list': media(() => container({})),
    'GET /library/metadata/:key': media(describe),
    'PUT /library/metadata/:key': media(({ params: { key = '' }, query }) => {
      const album = albums.get(key)
      if (!album) return { status: 404 }
      const mood = query.get('mood[0].tag.tag')
      if (mood) album.Mood = [{ tag: mood }]
      album.title = query.get('title.value') ?? album.title
      album.updatedAt = Math.floor(Date.now() / 1000)
      return {}
    }),
    'POST /library/metadata/:key/posters': media(() => ({})),
    'GET /library/metadata/:key/children': media(({ params }) => {
      const album = albums.get(params.key ?? '')
      return album ? container({ Metadata: trackRecords(album) }) : { status: 404 }
    }),
    'GET /library/parts/:key/*rest': media((request) => {
      const track = findTrack(request.params.key)
      return track ? file(request, track.bytes, 'audio/mpeg') : { status: 404 }
    }),
    'GET /photo/:/transcode': media((request) => file(request, COVER, 'image/png')),
    'GET /:/progress': media(({ query }) => keepPlace(query.get('key'), query.get('time'))),
    'GET /:/timeline': media(({ query }) => keepPlace(query.get('ratingKey'), query.get('time'))),
  })
  let generation = 1
  addresses.push(server.url)

  return {
    ...server,
    albums,
    sections,
    pins,
    addresses,
    accountTokens,
    serverTokens,
    /** The `LECTERN_` settings that make the app use this server. */
    settings: { LECTERN_PLEX_ACCOUNT_URL: server.url, LECTERN_PLEX_SIGN_IN_URL: `${server.url}/auth` },
    /** Simulates a changed password: every token is refused, and the next sign-in gets new ones. */
    revokeTokens(): void {
      generation++
      accountTokens.expire()
      serverTokens.expire()
    },
    /** Adds an album, or changes it with the current time. */
    put(album: Partial<Album> & { ratingKey: string }): Album {
      const before = albums.get(album.ratingKey)
      const updatedAt = before ? Math.floor(Date.now() / 1000) : LONG_AGO
      const changed = { title: album.ratingKey, section: '1', tracks: [], ...before, updatedAt, ...album }
      albums.set(album.ratingKey, changed)
      return changed
    },
  }
}
