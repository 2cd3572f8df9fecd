import type { LocalFile } from './document-picker.ts'

const fileOf = (entry: FileSystemFileEntry) =>
  new Promise<File>((resolve, reject) => {
    entry.file(resolve, reject)
  })
/** The browser lists a folder in parts, and ends with an empty one. */
async function entriesIn(folder: FileSystemDirectoryEntry): Promise<FileSystemEntry[]> {
  const reader = folder.createReader()
  const all: FileSystemEntry[] = []
  for (;;) {
    const part = await new Promise<FileSystemEntry[]>((resolve, reject) => {
      reader.readEntries(resolve, reject)
    })
    if (!part.length) return all
    all.push(...part)
  }
}
async function filesBelow(entry: FileSystemEntry): Promise<LocalFile[]> {
  if (entry.isFile)
    return [{ file: await fileOf(entry as FileSystemFileEntry), path: entry.fullPath.slice(1) }]
  const inside = await entriesIn(entry as FileSystemDirectoryEntry)
  return (await Promise.all(inside.map(filesBelow))).flat()
}

/** Must be called while the event is handled: afterwards the browser forgets the dropped files. */
function readDrop({ items }: DataTransfer): Promise<LocalFile[]> {
  const found = [...items].map(async (item) => {
    const entry = item.webkitGetAsEntry()
    if (entry?.isDirectory) return filesBelow(entry)
    const file = item.getAsFile()
    return file ? [{ file, path: file.name }] : []
  })
  return Promise.all(found).then((files) => files.flat())
}

type Listener = {
  /** Called while files are dragged over the app. */
  onDrag: () => void
  /** Called with the dropped files, including those in dropped folders. */
  onDrop: (files: Promise<LocalFile[]>) => unknown
}
/**
 * Without a listener, the browser would leave the app to show a dropped file. Returns the function that stops
 * listening.
 */
export function onFilesDropped({ onDrag, onDrop }: Listener): () => void {
  const hasFiles = ({ dataTransfer }: DragEvent) => dataTransfer?.types.includes('Files')
  const allow = (event: DragEvent) => hasFiles(event) && event.preventDefault()
  const drag = (event: DragEvent) => hasFiles(event) && onDrag()
  const drop = (event: DragEvent) => {
    if (!hasFiles(event)) return
    event.preventDefault()
    onDrop(readDrop(event.dataTransfer!))
  }
  addEventListener('dragenter', drag)
  addEventListener('dragover', allow)
  addEventListener('drop', drop)
  return () => {
    removeEventListener('dragenter', drag)
    removeEventListener('dragover', allow)
    removeEventListener('drop', drop)
  }
}

/** Passes the drag events of a frame on to the page around it, which doesn't get them otherwise. */
export function forwardDrags(frame: Window): void {
  for (const type of ['dragenter', 'dragover', 'drop'] as const)
    frame.addEventListener(type, (event) => {
      const { dataTransfer } = event
      const isTaken = !dispatchEvent(new DragEvent(type, { dataTransfer, cancelable: true }))
      if (isTaken) event.preventDefault()
    })
}
