/*
 * Servers and books name files as other systems allow, such as "Chapter 1: Loomings.mp3". Windows refuses some of these
 * characters, so there each is stored as the private one that Windows' own Linux and network shares use for it.
 */

const PRIVATE = 0xf000
const shift = (by: number) => (char: string) => String.fromCharCode(char.charCodeAt(0) + by)

const onWindows = process.platform === 'win32'

/** How the disk names a file, or a path with "/". */
export const toDisk = (name: string, windows = onWindows): string =>
  windows ? name.replace(/[<>:"|?*\p{Cc}]/gu, shift(PRIVATE)) : name
/** The opposite of `toDisk`. */
export const fromDisk = (name: string, windows = onWindows): string =>
  windows ? name.replace(/[\uF001-\uF07F]/g, shift(-PRIVATE)) : name

/**
 * One step of a path, whatever a server called the book, and short enough for any file system. The Explorer of Windows
 * opens no folder that ends in a dot or has the name of a device.
 */
export function safeStep(name: string, windows = onWindows): string {
  const characters = Array.from(
    name.replace(windows ? /[/\\<>:"|?*\p{Cc}]/gu : /[/\0]/g, '_').replace(/^\.+/, ''),
  )
  while (Buffer.byteLength(characters.join('')) > 220) characters.splice(characters.length >> 1, 1)
  const step = characters.join('') || '_'
  if (!windows) return step
  return step.replace(/[. ]+$/, '').replace(/^(con|prn|aux|nul|com\d|lpt\d)(?=\.|$)/i, '$1_') || '_'
}
