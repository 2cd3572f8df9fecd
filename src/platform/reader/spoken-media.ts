const isMedia = (element: Element | undefined): element is HTMLMediaElement =>
  element !== undefined && /^(video|audio)$/.test(element.localName)

/** A film or sound on the page plays while the narration is at it. */
export function playInTurn(before: Element | undefined, now: Element | undefined): void {
  if (before === now) return
  if (isMedia(before)) before.pause()
  if (!isMedia(now)) return
  now.currentTime = 0
  // a browser may ask for a press on the film itself
  void now.play().catch(() => {})
}

/** Where the file of such an element lies, as its chapter names it. */
export const mediaLink = (element: Element | undefined): string | undefined =>
  isMedia(element)
    ? (element.getAttribute('src') ?? element.querySelector('source')?.getAttribute('src') ?? undefined)
    : undefined

/** Seconds; none for what can't be played. */
export const mediaLength = (address: string): Promise<number> =>
  new Promise((done) => {
    const media = document.createElement('video')
    media.preload = 'metadata'
    media.addEventListener('loadedmetadata', () => done(Number.isFinite(media.duration) ? media.duration : 0))
    media.addEventListener('error', () => done(0))
    media.src = address
  })
