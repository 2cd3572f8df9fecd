import { getLocalBookFileUrl } from '#app/core/files/storage-layout.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { streamSourceFor } from '#app/database/servers/provider-facts.ts'
import type { Server } from '#app/database/servers/servers.ts'
import type { AudioFormat } from '#app/features/playback/track-records.ts'
import { downloadedEpisodeUri } from '#app/features/podcasts/episode-files.ts'
import { getPodcastEpisodes } from '#app/features/podcasts/episode-queries.ts'
import { episodeForHref } from '#app/features/podcasts/episode-rules.ts'
import { isSameOrigin } from '#app/lib/addresses/token-header.ts'
import { nameOnlyChapter } from '#app/lib/publication/audiobook-profile.ts'
import { withoutFragment } from '#app/lib/publication/hrefs.ts'
import type { AudioContentsEntry, AudioTrack } from '#app/lib/publication/manifests.ts'
import type { PlayerTrack, TrackChapter } from '#app/lib/publication/player-track.ts'
import { parseTimeFragment } from '#app/lib/publication/time-fragments.ts'
import { loadProvider, type OpenedStream } from '#app/services/providers.ts'
import { resolveArtwork } from './artwork.ts'
import { findServer, openLog, storedAudioManifest } from './open-context.ts'

/** The entries of the table of contents that lie in this track. */
function buildChaptersForTrack(
  toc: readonly AudioContentsEntry[] | null | undefined,
  trackHref: string,
  duration: number,
  singleTrack: boolean,
): TrackChapter[] | undefined {
  const own = (toc ?? []).filter(
    ({ href }) => href && (singleTrack || ['', trackHref].includes(withoutFragment(href))),
  )
  if (!own.length) return undefined
  const starts = own.map(({ href }) => parseTimeFragment(href))
  return own.map(({ title }, index) => ({
    title: title ?? `Chapter ${index + 1}`,
    startTime: starts[index]!,
    endTime: starts[index + 1] ?? duration,
  }))
}

const joinNames = (people: readonly { name: string }[]) => people.map(({ name }) => name).join(', ') || null

/** Returns the function that gives the address the player opens for a reading-order href. */
async function trackAddresses(book: EntryBook, format: AudioFormat, stream: OpenedStream | null) {
  if (format === 'audiobook' && book.podcast) {
    const episodes = await getPodcastEpisodes(book.uuid)
    const uris = await Promise.all(episodes.map((episode) => downloadedEpisodeUri(book.uuid, episode)))
    const onDevice = episodes.flatMap(({ audioUrl }, at) => (uris[at] ? { audioUrl, uri: uris[at] } : []))
    const server = await findServer(book)
    const streamUri = server && (await loadProvider(server.provider))?.episodeAddresses?.(server)
    return (href: string) => episodeForHref(onDevice, href)?.uri ?? streamUri?.(href) ?? href
  }
  return (href: string) =>
    stream ? (stream.trackUri?.(href) ?? href) : encodeURI(getLocalBookFileUrl(book.uuid, format, href))
}

/** A server's token goes only with tracks at that server's own origin. */
function streamAuthFor(uri: string, { uuid, provider, baseUrl }: Server): PlayerTrack['streamAuth'] {
  const kind = streamSourceFor(provider)?.auth
  return kind && isSameOrigin(uri, baseUrl) ? { kind, serverUuid: uuid } : undefined
}

/** What the system's media controls show of a book. */
export const getControlsDetails = async (book: EntryBook, format: AudioFormat) => ({
  bookUuid: book.uuid,
  bookTitle: book.title,
  author: joinNames(book.authors),
  coverUri: await resolveArtwork(book, format, await findServer(book)),
})

/** The tracks of a downloaded format, or of the given stream. */
export async function generateTracks(
  book: EntryBook,
  format: AudioFormat,
  stream: OpenedStream | null = null,
): Promise<PlayerTrack[]> {
  const server = await findServer(book)
  const [details, addressOf] = await Promise.all([
    getControlsDetails(book, format),
    trackAddresses(book, format, stream),
  ])
  const listed = stream?.manifest ?? storedAudioManifest(book, format)
  const manifest = listed && nameOnlyChapter(listed, book.title)
  const items = manifest?.readingOrder?.filter(Boolean) ?? []

  for (const item of items)
    if (!item.href)
      openLog.warn('generateTracks skipping readingOrder entry with missing href', {
        bookUuid: book.uuid,
        format,
        entry: JSON.stringify(item).slice(0, 200),
      })

  // A show has thousands of tracks and entries: searching all entries for each track would take seconds
  const tocByTrack = Map.groupBy(manifest?.toc ?? [], ({ href }) => withoutFragment(href))
  const tocOf = (href: string) =>
    items.length === 1 || tocByTrack.has('') ? manifest?.toc : tocByTrack.get(href)

  const toTrack = ({ href, title, type, duration }: AudioTrack): PlayerTrack => {
    const chapters = buildChaptersForTrack(tocOf(href), href, duration ?? 0, items.length === 1)
    const uri = addressOf(href)
    const streamAuth = server && streamAuthFor(uri, server)
    return {
      ...details,
      format,
      title: title ?? book.title,
      uri,
      duration: duration ?? 0,
      narrator: joinNames(book.narrators),
      relativeUri: href,
      mimeType: type?.split(/;\s*codecs=/)[0] || 'audio/mpeg',
      ...(chapters && { chapters }),
      ...(book.podcast && { isEpisode: true }),
      ...(streamAuth && { streamAuth }),
    }
  }
  return items.filter(({ href }) => href).map(toTrack)
}
