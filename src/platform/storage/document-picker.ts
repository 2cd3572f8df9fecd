import { takeFile } from '#app/platform/bridge/device.ts'

/** Resolves with null when the user cancels. */
function showPicker(
  options: Partial<Pick<HTMLInputElement, 'accept' | 'webkitdirectory'>>,
): Promise<File[] | null> {
  const input = Object.assign(document.createElement('input'), { type: 'file', hidden: true }, options)
  // Safari sends no events to an input outside the page
  document.body.append(input)
  return new Promise<File[] | null>((resolve) => {
    input.addEventListener('change', () => resolve([...(input.files ?? [])]))
    input.addEventListener('cancel', () => resolve(null))
    input.click()
  }).finally(() => input.remove())
}

/** A file on the user's computer, which only the page can read. */
export type LocalFile = {
  file: File
  /** Includes the folders that were picked or dropped: "Long Tale/CD 1/01.mp3". */
  path: string
}

/** `types` are MIME types and extensions. Null when cancelled. */
export const pickFile = async (types: readonly string[] = []): Promise<File | null> =>
  (await showPicker({ accept: types.join(',') }))?.[0] ?? null

export type PickedDocument = { uri: string; name: string; mimeType: string | null; size: number }

/** Like `pickFile`, for a file that is only needed while this page is open: its "content:" URI can be read until then. */
export async function pickDocument(types: readonly string[] = []): Promise<PickedDocument | null> {
  const file = await pickFile(types)
  return file && { uri: await takeFile(file), name: file.name, mimeType: file.type || null, size: file.size }
}

/** All files of a folder and its subfolders. Null when cancelled. */
export async function pickFolder(): Promise<LocalFile[] | null> {
  const picked = await showPicker({ webkitdirectory: true })
  return picked && picked.map((file) => ({ file, path: file.webkitRelativePath }))
}
