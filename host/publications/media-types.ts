import { lookup } from 'mime-types'

export const isPage = (type: string) => /^(application\/xhtml\+xml|text\/html|image\/svg\+xml)$/.test(type)
export const isPicture = (type: string) => /^image\/(jpeg|png|gif|webp|svg\+xml|avif)$/.test(type)

const kindOf = (type: string) => /^(image|audio|video)\//.exec(type)?.[1]

/** Returns the type from the package document, unless the file's name shows that it is a different kind of file. */
export function mediaTypeOf(href: string, stated = ''): string {
  const type = stated.split(';')[0]!.trim().toLowerCase().replace('image/jpg', 'image/jpeg')
  const named = lookup(href)
  if (!type || !named) return type || named || 'application/octet-stream'
  if (isPage(named)) return isPage(type) ? type : named
  // Some extensions are used for both video and audio
  return kindOf(type)?.replace('video', 'audio') === kindOf(named)?.replace('video', 'audio') ? type : named
}
