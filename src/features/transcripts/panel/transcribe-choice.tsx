import { type ReactElement, useCallback, useMemo } from 'react'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useDownloadStarter } from '#app/features/book-menu/use-download-starter.ts'
import { type EbookChoice, listenEbookToDownload } from '#app/features/transcripts/listen-target.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import { actionMenu } from '#app/ui/menus/action-menu.tsx'
import { AndroidMenuButton } from '#app/ui/menus/menu-button.tsx'

const DOWNLOAD = 'Download Ebook'
const TRANSCRIBE = 'Transcribe on Device'

/** Transcription is offered only for books without a text. */
export const transcribeOffered = (book: Pick<EntryBook, 'audiobook'>, hasReadAction: boolean): boolean =>
  !!linkedReadalongNative && !!book.audiobook && !hasReadAction

export function useTranscribeEbookChoice(book: EntryBook, enabled: boolean) {
  const startDownload = useDownloadStarter()
  const ebook = useMemo(() => (enabled ? listenEbookToDownload(book) : null), [book, enabled])
  const download = useCallback(() => {
    if (ebook) void startDownload({ bookUuid: ebook.bookUuid, format: 'ebook', origin: 'needed' })
  }, [ebook, startDownload])
  return { ebook, download }
}

type Choice = { ebook: EbookChoice; onDownload: () => void; onTranscribe: () => void }

export const TranscribeChoiceMenu = ({
  ebook,
  onDownload,
  onTranscribe,
  children,
}: Choice & { children: ReactElement }) => (
  <AndroidMenuButton
    {...actionMenu([
      {
        title: ebook.downloading ? 'Downloading Ebook' : DOWNLOAD,
        icon: 'arrow.down.circle',
        disabled: ebook.downloading,
        run: onDownload,
      },
      { title: TRANSCRIBE, icon: 'quote.bubble', run: onTranscribe },
    ])}
  >
    {children}
  </AndroidMenuButton>
)

/** Asks the same question in a dialog, for the media header, whose items can't open a menu. */
export async function askTranscribeChoice({ ebook, onDownload, onTranscribe }: Choice): Promise<void> {
  const answer = await showAlert('Transcribe', ebook.downloading ? 'Downloading Ebook' : undefined, [
    ...(ebook.downloading ? [] : [{ text: DOWNLOAD }]),
    { text: TRANSCRIBE },
    { text: 'Cancel', style: 'cancel' },
  ])
  if (answer === DOWNLOAD) onDownload()
  if (answer === TRANSCRIBE) onTranscribe()
}
