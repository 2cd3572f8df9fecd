import { copyText } from './clipboard.ts'

/** Opens the system's share sheet. Most desktop browsers have none: there the link is copied to the clipboard. */
export async function shareLink({ message, url }: { message: string; url: string }): Promise<'shared' | 'copied'> {
  if (typeof navigator.share === 'function') {
    await navigator.share({ text: message, url })
    return 'shared'
  }
  await copyText(url)
  return 'copied'
}
