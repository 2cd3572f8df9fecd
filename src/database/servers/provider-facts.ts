import type { BookFormat, Flag, ServerProvider } from '#app/database/schema.ts'
import type { TokenKind } from '#app/lib/addresses/token-header.ts'

/*
 * What the app knows of each kind of server without loading its code. A new kind is entered here, in `services/providers.ts`
 * and where `Record<ServerProvider, …>` or a switch asks for it.
 */

export type StreamSource = {
  formats: readonly BookFormat[]
  /** The header that carries the token. Track addresses never do: the player keeps them on disk. */
  auth: TokenKind
  /** Stored track addresses must be moved to the server's current address before they are played. */
  rehostsToCurrentHost: boolean
}
type ProviderFacts = {
  name: string
  icon: 'books.vertical' | 'headphones' | 'heart' | 'waveform'
  /** The first server of its kind has this colour. Null: a neutral one. */
  color: 'blue' | 'gold' | 'green' | 'indigo' | null
  /** Copies of a book with a lower rank are preferred. The device's own books come last, with these that have none. */
  rank: number | null
  /** The part of its catalog that can be switched off. Null: the server reports its libraries itself, or has none. */
  library: { key: string; label: string } | null
  /** Null: its books must be downloaded. */
  stream: StreamSource | null
  /** It stores where a book was left. */
  keepsPlaces: boolean
  /** Every user has an account there, so a new device must sign in. */
  needsLogin: boolean
  /** The user's other devices add the server by themselves. */
  isSynced: boolean
  /** Another reader can add it from a link: not where each needs an account of their own. */
  isShareable: boolean
  /** Its ids of books are numbers, which other servers use too. Plex's numbers are told apart by its machine's id. */
  numbersBooks: boolean
  /** When it is asked to describe an author: the lowest number first. Null: it can't. */
  authorInfoOrder: number | null
}

const STORYTELLER_LIBRARY = { key: 'storyteller', label: 'Storyteller library' }

export const PROVIDER_FACTS: Record<ServerProvider, ProviderFacts> = {
  lectern_cloud: {
    name: 'Lectern Cloud',
    icon: 'waveform',
    color: 'indigo',
    rank: 0,
    library: null,
    stream: null,
    keepsPlaces: false,
    needsLogin: false,
    isSynced: false,
    isShareable: false,
    numbersBooks: false,
    authorInfoOrder: null,
  },
  storyteller_manual: {
    name: 'Storyteller',
    icon: 'waveform',
    color: 'indigo',
    rank: 1,
    library: STORYTELLER_LIBRARY,
    stream: { formats: ['audiobook'], auth: 'cookie', rehostsToCurrentHost: false },
    keepsPlaces: true,
    needsLogin: true,
    isSynced: true,
    isShareable: true,
    numbersBooks: false,
    authorInfoOrder: null,
  },
  bookorbit_manual: {
    name: 'BookOrbit',
    icon: 'books.vertical',
    color: 'green',
    rank: 2,
    library: null,
    stream: { formats: ['audiobook', 'readaloud'], auth: 'cookie', rehostsToCurrentHost: false },
    keepsPlaces: true,
    needsLogin: true,
    isSynced: true,
    isShareable: true,
    numbersBooks: true,
    authorInfoOrder: null,
  },
  audiobookshelf_manual: {
    name: 'Audiobookshelf',
    icon: 'headphones',
    color: 'green',
    rank: 3,
    library: { key: 'audiobookshelf', label: 'Audiobookshelf library' },
    stream: { formats: ['audiobook'], auth: 'cookie', rehostsToCurrentHost: false },
    keepsPlaces: true,
    needsLogin: true,
    isSynced: true,
    isShareable: true,
    numbersBooks: false,
    authorInfoOrder: 2,
  },
  plex_manual: {
    name: 'Plex',
    icon: 'headphones',
    color: 'gold',
    rank: 4,
    library: { key: 'plex-audiobooks', label: 'Plex audiobooks' },
    stream: { formats: ['audiobook'], auth: 'plex', rehostsToCurrentHost: true },
    keepsPlaces: true,
    needsLogin: true,
    isSynced: true,
    isShareable: false,
    numbersBooks: false,
    authorInfoOrder: 1,
  },
  opds_manual: {
    name: 'OPDS',
    icon: 'books.vertical',
    color: 'blue',
    rank: 5,
    library: { key: 'opds', label: 'OPDS catalog' },
    stream: null,
    keepsPlaces: false,
    needsLogin: false,
    isSynced: true,
    isShareable: true,
    numbersBooks: true,
    authorInfoOrder: null,
  },
  patreon_manual: {
    name: 'Patreon',
    icon: 'heart',
    color: null,
    rank: null,
    library: STORYTELLER_LIBRARY,
    stream: null,
    keepsPlaces: false,
    needsLogin: true,
    isSynced: true,
    isShareable: false,
    numbersBooks: false,
    authorInfoOrder: null,
  },
}

/** Takes any text, such as that of a link. */
export const isShareableServer = (provider: string): boolean =>
  PROVIDERS.some((known) => known === provider && PROVIDER_FACTS[known].isShareable)

/** In the order in which their copies of a book are preferred. */
export const PROVIDERS = Object.keys(PROVIDER_FACTS) as ServerProvider[]
const factsOf = (provider: AnyProvider): ProviderFacts | null => (provider ? PROVIDER_FACTS[provider] : null)

export const providerRank = (provider: ServerProvider | null): number =>
  factsOf(provider)?.rank ?? PROVIDERS.length

/** The servers that the user sees as one source: all Plex servers together, any other server alone. */
export const serversOfSource = <Server extends { provider: ServerProvider }>(
  server: Server,
  all: readonly Server[],
): Server[] =>
  server.provider === 'plex_manual' ? all.filter(({ provider }) => provider === 'plex_manual') : [server]

type Sortable = { provider: ServerProvider; enabled?: Flag | boolean }
/** Servers that are switched off come last. */
export function sortServersByProvider<Server extends Sortable>(servers: readonly Server[]): Server[] {
  const isOff = ({ enabled }: Sortable) => Number(enabled === false || enabled === 'false')
  return servers.toSorted(
    (a, b) => isOff(a) - isOff(b) || providerRank(a.provider) - providerRank(b.provider),
  )
}

type Named = { provider: ServerProvider; name?: string | null }
export const getServerDisplayName = ({ name, provider }: Named): string =>
  name?.trim() || PROVIDER_FACTS[provider].name

/** "Storyteller", then "Storyteller 2" and so on. */
export function defaultServerName(provider: ServerProvider, servers: readonly Named[]): string {
  const taken = new Set(
    servers.filter((server) => server.provider === provider).map(({ name }) => name?.trim().toLowerCase()),
  )
  const base = PROVIDER_FACTS[provider].name
  let name = base
  for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${base} ${number}`
  return name
}

/** Self-hosted Storyteller servers and the hosted service speak the same interface. */
export const speaksStoryteller = (provider: ServerProvider | null | undefined): boolean =>
  provider === 'storyteller_manual' || provider === 'lectern_cloud'

type AnyProvider = ServerProvider | null | undefined
export const streamSourceFor = (provider: AnyProvider): StreamSource | null =>
  factsOf(provider)?.stream ?? null
export const providerStreams = (provider: AnyProvider, format: BookFormat): boolean =>
  streamSourceFor(provider)?.formats.includes(format) ?? false
export const isStreamingNow = (book: {
  provider: AnyProvider
  format: BookFormat
  downloaded: boolean
}): boolean => !book.downloaded && providerStreams(book.provider, book.format)

/** Whether the provider can list an audiobook's tracks and chapters before it is downloaded. */
export const hydratesAudioManifest = (provider: AnyProvider): boolean =>
  providerStreams(provider, 'audiobook')
