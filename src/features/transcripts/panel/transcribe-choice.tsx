import { type ReactElement, useCallback, useMemo } from 'react'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useDownloadStarter } from '#app/features/book-menu/use-download-starter.ts'
import { type EbookChoice, listenEbookToDownload } from '#app/features/transcripts/listen-target.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'
import { linkedReadalongNative } from '#app/platform/speech/recognition.ts'
import { AndroidMenuButton } from '#app/ui/menus/menu-button.tsx'
import { systemIcon } from '#app/ui/menus/menu-config.ts'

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
    onPressMenuItem={(key) => (key === 'download-ebook' ? onDownload() : onTranscribe())}
    menuConfig={{
      menuTitle: '',
      menuItems: [
        {
          actionKey: 'download-ebook',
          actionTitle: ebook.downloading ? 'Downloading Ebook' : DOWNLOAD,
          menuAttributes: ebook.downloading ? ['disabled'] : [],
          ...systemIcon('arrow.down.circle'),
        },
        { actionKey: 'transcribe-on-device', actionTitle: TRANSCRIBE, ...systemIcon('quote.bubble') },
      ],
    }}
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
