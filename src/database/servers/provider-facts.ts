import type { BookFormat, Flag, ServerProvider } from '#app/database/schema.ts'
import type { TokenKind } from '#app/lib/token-header.ts'

/* What the app knows of each kind of source without loading its code. */

export const PROVIDER_DISPLAY_NAME: Record<ServerProvider, string> = {
  lectern_cloud: 'Lectern Cloud',
  storyteller_manual: 'Storyteller',
  bookorbit_manual: 'BookOrbit',
  audiobookshelf_manual: 'Audiobookshelf',
  plex_manual: 'Plex',
  opds_manual: 'OPDS',
  patreon_manual: 'Patreon',
}

export const PROVIDER_ICON = {
  lectern_cloud: 'waveform',
  storyteller_manual: 'waveform',
  bookorbit_manual: 'books.vertical',
  audiobookshelf_manual: 'headphones',
  plex_manual: 'headphones',
  opds_manual: 'books.vertical',
  patreon_manual: 'heart',
} as const satisfies Record<ServerProvider, string>

/**
 * The order in which copies of a book are preferred. Providers that aren't listed, and the device's own books, come
 * last.
 */
export const PROVIDER_ORDER: readonly ServerProvider[] = [
  'lectern_cloud',
  'storyteller_manual',
  'bookorbit_manual',
  'audiobookshelf_manual',
  'plex_manual',
  'opds_manual',
]
export function providerRank(provider: ServerProvider | null): number {
  const rank = PROVIDER_ORDER.findIndex((each) => each === provider)
  return rank < 0 ? PROVIDER_ORDER.length : rank
}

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
  name?.trim() || PROVIDER_DISPLAY_NAME[provider]

/** "Storyteller", then "Storyteller 2" and so on. */
export function defaultServerName(provider: ServerProvider, servers: readonly Named[]): string {
  const taken = new Set(
    servers.filter((server) => server.provider === provider).map(({ name }) => name?.trim().toLowerCase()),
  )
  const base = PROVIDER_DISPLAY_NAME[provider]
  let name = base
  for (let number = 2; taken.has(name.toLowerCase()); number++) name = `${base} ${number}`
  return name
}

/** Self-hosted Storyteller servers and the hosted service speak the same interface. */
export const speaksStoryteller = (provider: ServerProvider | null | undefined): boolean =>
  provider === 'storyteller_manual' || provider === 'lectern_cloud'

export type StreamSource = {
  provider: ServerProvider
  formats: readonly BookFormat[]
  /** The header that carries the token. Track addresses never do: the player keeps them on disk. */
  auth: TokenKind
  /** Stored track addresses must be moved to the server's current address before they are played. */
  rehostsToCurrentHost: boolean
}
const STREAM_SOURCES: readonly StreamSource[] = [
  {
    provider: 'bookorbit_manual',
    formats: ['audiobook', 'readaloud'],
    auth: 'cookie',
    rehostsToCurrentHost: false,
  },
  { provider: 'plex_manual', formats: ['audiobook'], auth: 'plex', rehostsToCurrentHost: true },
  { provider: 'audiobookshelf_manual', formats: ['audiobook'], auth: 'cookie', rehostsToCurrentHost: false },
  { provider: 'storyteller_manual', formats: ['audiobook'], auth: 'cookie', rehostsToCurrentHost: false },
]

type AnyProvider = ServerProvider | null | undefined
export const streamSourceFor = (provider: AnyProvider): StreamSource | null =>
  STREAM_SOURCES.find((source) => source.provider === provider) ?? null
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
