import { fileAddress } from '#app/platform/bridge/device.ts'

const registered = new Set<string>()
export const isFontRegistered = (family: string): boolean => registered.has(family)
/** Makes a font file known under a family name. Fails when the file isn't there or is no font. */
export async function registerFont(family: string, uri: string): Promise<void> {
  const face = new FontFace(family, `url(${JSON.stringify(fileAddress(uri))})`)
  document.fonts.add(await face.load())
  registered.add(family)
}
