import { takeFile } from '#app/platform/bridge/device.ts'
import { showAlert } from '#app/platform/display/dialogs.ts'

/** A folder, or a file that doesn't fit on the disk, must not cost the files dropped with it. */
const takeOrReport = (file: File): Promise<string[]> =>
  takeFile(file).then(
    (uri) => [uri],
    () => {
      void showAlert(
        'Import failed',
        `Couldn't read “${file.name}”. Check that it is a file, not a folder, and that this device has free space.`,
      )
      return []
    },
  )

/**
 * Files that are dropped on the app, as "content:" addresses to read them by. While nobody listens, the browser leaves
 * the app to show them. Gives the function that stops listening.
 */
export function onFilesDropped(listener: (uris: string[]) => void) {
  const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files')
  const allow = (event: DragEvent) => hasFiles(event) && event.preventDefault()
  const drop = (event: DragEvent) => {
    if (!hasFiles(event)) return
    event.preventDefault()
    void Promise.all([...event.dataTransfer!.files].map(takeOrReport)).then((uris) => listener(uris.flat()))
  }
  addEventListener('dragover', allow)
  addEventListener('drop', drop)
  return () => {
    removeEventListener('dragover', allow)
    removeEventListener('drop', drop)
  }
}
