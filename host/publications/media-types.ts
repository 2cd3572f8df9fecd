const byEnding: Record<string, string> = {
  xhtml: 'application/xhtml+xml',
  html: 'application/xhtml+xml',
  htm: 'application/xhtml+xml',
  svg: 'image/svg+xml',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  png: 'image/png',
  gif: 'image/gif',
  webp: 'image/webp',
  avif: 'image/avif',
  css: 'text/css',
  smil: 'application/smil+xml',
  ncx: 'application/x-dtbncx+xml',
  mp3: 'audio/mpeg',
  m4a: 'audio/mp4',
  m4b: 'audio/mp4',
  mp4: 'audio/mp4',
  aac: 'audio/aac',
  ogg: 'audio/ogg',
  oga: 'audio/ogg',
  opus: 'audio/ogg',
  flac: 'audio/flac',
  wav: 'audio/wav',
  webm: 'video/webm',
  otf: 'font/otf',
  ttf: 'font/ttf',
  woff: 'font/woff',
  woff2: 'font/woff2',
}

export const isPage = (type: string) => /^(application\/xhtml\+xml|text\/html|image\/svg\+xml)$/.test(type)
export const isPicture = (type: string) => /^image\/(jpeg|png|gif|webp|svg\+xml|avif)$/.test(type)

const kindOf = (type: string) => type.split('/')[0]!.replace('video', 'audio')

/** The type that the package states, unless the file's name says that it's another kind of thing altogether. */
export function mediaTypeOf(href: string, stated = ''): string {
  const type = stated.split(';')[0]!.trim().toLowerCase().replace('image/jpg', 'image/jpeg')
  const named = byEnding[/\.(\w+)$/.exec(href)?.[1]?.toLowerCase() ?? '']
  if (!named) return type || 'application/octet-stream'
  if (named === 'application/xhtml+xml') return isPage(type) ? type : named
  // fonts go by many names
  return kindOf(type) === kindOf(named) || /font|opentype/.test(type) ? type : named
}
