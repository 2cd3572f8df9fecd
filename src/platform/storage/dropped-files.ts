import { takeFile } from '#app/platform/bridge/device.ts'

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
    void Promise.all([...event.dataTransfer!.files].map(takeFile)).then(listener)
  }
  addEventListener('dragover', allow)
  addEventListener('drop', drop)
  return () => {
    removeEventListener('dragover', allow)
    removeEventListener('drop', drop)
  }
}
