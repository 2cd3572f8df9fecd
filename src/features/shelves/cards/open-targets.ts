import type { EntryBook } from '#app/database/entries/entry-books.ts'
import type { BookFormat } from '#app/database/schema.ts'
import { providerStreams } from '#app/database/servers/provider-facts.ts'
import { entryFormats } from '#app/features/covers/entry-formats.ts'
import {
  getAvailableFormats,
  getListenOpenFormat,
  getReadOpenFormat,
} from '#app/features/library/action-model.ts'
import { getDownloadedFormats } from '#app/features/library/downloaded-formats.ts'
import { siblingOpenTargets } from '#app/features/library/open-targets.ts'

type OpenTarget = { bookUuid: string; format: BookFormat }

/** Which copy and format opens: what is downloaded or streams of the book itself, else a linked copy. */
export function homeOpenTargets(book: EntryBook): { read: OpenTarget | null; listen: OpenTarget | null } {
  const { uuid: ownUuid, sources } = book
  const provider = sources.find(({ bookUuid }) => bookUuid === ownUuid)?.provider
  const downloaded = getDownloadedFormats(book)
  const hasReadaloud = getAvailableFormats(book).includes('readaloud')
  const streamedReadaloud = hasReadaloud && providerStreams(provider, 'readaloud') ? 'readaloud' : null
  // A readaloud that has to be downloaded first is offered on the book's page, rather than its plain audio here
  const readaloudWaits = hasReadaloud && !downloaded.length
  const streamedAudio =
    book.audiobook && providerStreams(provider, 'audiobook') && !readaloudWaits ? 'audiobook' : null

  const downloadedListen = getListenOpenFormat(downloaded)
  const ownReadFormat = getReadOpenFormat(downloaded) ?? streamedReadaloud
  const ownListenFormat = downloadedListen ?? streamedReadaloud ?? streamedAudio
  const linked = siblingOpenTargets({
    ownUuid,
    sources,
    formats: entryFormats(book),
    ownReadFormat,
    ownListenFormat,
    ownListenDownloaded: downloadedListen !== null,
  })
  return {
    read: ownReadFormat ? { bookUuid: ownUuid, format: ownReadFormat } : linked.read,
    listen:
      ownListenFormat && !linked.listenOverridesOwn
        ? { bookUuid: ownUuid, format: ownListenFormat }
        : linked.listen,
  }
}
