const isMedia = (element: Element | undefined): element is HTMLMediaElement =>
  element !== undefined && /^(video|audio)$/.test(element.localName)

/** Plays audio or video on the page when the narration reaches it. */
export function playInTurn(before: Element | undefined, now: Element | undefined): void {
  if (before === now) return
  if (isMedia(before)) before.pause()
  if (!isMedia(now)) return
  now.currentTime = 0
  // The browser may require a click on the video first
  void now.play().catch(() => {})
}
