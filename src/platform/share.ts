import { fileAddress } from './bridge/device.ts'
import { copyText } from './clipboard.ts'

/** Opens the system's share sheet. Most desktop browsers have none: there the link is copied to the clipboard. */
export async function shareLink({
  message,
  url,
}: {
  message: string
  url: string
}): Promise<'shared' | 'copied'> {
  if (typeof navigator.share === 'function') {
    await navigator.share({ text: message, url })
    return 'shared'
  }
  await copyText(url)
  return 'copied'
}

/** On a computer, sharing a file saves a copy of it through the browser. */
export async function shareFile(uri: string, name: string): Promise<void> {
  const response = await fetch(fileAddress(uri))
  if (!response.ok) throw new Error(`Could not read ${name}`)
  const href = URL.createObjectURL(await response.blob())
  Object.assign(document.createElement('a'), { href, download: name }).click()
  // Some browsers read the address only once the user has chosen a folder
  setTimeout(() => URL.revokeObjectURL(href), 60_000)
}
