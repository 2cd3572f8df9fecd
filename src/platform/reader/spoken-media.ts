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
