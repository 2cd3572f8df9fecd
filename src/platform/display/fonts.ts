import { fileAddress } from '#app/platform/bridge/device.ts'

const registered = new Map<string, FontFace>()
export const isFontRegistered = (family: string): boolean => registered.has(family)
/**
 * Makes a font file known under a family name, in place of an earlier one. Fails when the file isn't there or is no font.
 */
export async function registerFont(family: string, uri: string): Promise<void> {
  const face = new FontFace(family, `url(${JSON.stringify(fileAddress(uri))})`)
  await face.load()
  const former = registered.get(family)
  if (former) document.fonts.delete(former)
  document.fonts.add(face)
  registered.set(family, face)
}
