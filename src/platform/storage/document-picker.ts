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

export type PickedDocument = { uri: string; name: string; mimeType: string | null; size: number }

/** `types` are MIME types and extensions. The "content:" URI can be read while this page is open. Null when cancelled. */
export async function pickDocument(types: readonly string[] = []): Promise<PickedDocument | null> {
  const file = (await showPicker({ accept: types.join(',') }))?.[0]
  if (!file) return null
  return { uri: await takeFile(file), name: file.name, mimeType: file.type || null, size: file.size }
}

/** The wanted files of a folder and its subfolders, in natural order ("2" before "10"). Null when cancelled. */
export async function pickFolder(isWanted: (name: string) => boolean) {
  const picked = await showPicker({ webkitdirectory: true })
  if (!picked) return null
  const { compare } = new Intl.Collator('en', { numeric: true })
  const wanted = picked
    // Hidden files include the "._" companions that macOS leaves beside every track
    .filter(({ name }) => !name.startsWith('.') && isWanted(name))
    .toSorted((a, b) => compare(a.webkitRelativePath, b.webkitRelativePath))
  const files: { uri: string; path: string }[] = []
  for (const file of wanted)
    files.push({ uri: await takeFile(file), path: file.webkitRelativePath.replace(/^[^/]*\//, '') })
  return { name: picked[0]?.webkitRelativePath.split('/')[0] ?? '', files }
}
