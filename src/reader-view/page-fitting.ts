/** Latin letters as wide as Japanese ones, which Chromium's styles can't ask for. */
export function widenLetters(doc: Document): void {
  const asked = [...doc.styleSheets].some((sheet) =>
    [...sheet.cssRules].some((rule) => rule.cssText.includes('--full-width')),
  )
  if (!asked && !doc.querySelector('[style*="--full-width"]')) return
  const texts = doc.createTreeWalker(doc.body, NodeFilter.SHOW_TEXT)
  while (texts.nextNode()) {
    const text = texts.currentNode as Text
    const style = doc.defaultView!.getComputedStyle(text.parentElement!)
    if (style.getPropertyValue('--full-width').trim() !== '1') continue
    text.data = text.data.replace(/[!-~]/g, (letter) => String.fromCharCode(letter.charCodeAt(0) + 0xfee0))
  }
}

/** Tables and formulas can't flow into the next line. What is wider than its column shrinks until it fits. */
export function fitWideParts(doc: Document, column: number): void {
  const parts = [...doc.querySelectorAll<HTMLElement>('table, math')].filter(
    (part) => !part.parentElement?.closest('table, math'),
  )
  for (const part of parts) part.style.removeProperty(part.localName === 'math' ? 'font-size' : 'zoom')
  const widths = parts.map((part) => part.getBoundingClientRect().width)
  parts.forEach((part, index) => {
    const share = column / widths[index]!
    if (share >= 0.995) return
    if (part.localName === 'math') part.style.fontSize = `${Math.max(0.25, share * 0.96)}em`
    else part.style.zoom = String(Math.max(0.35, share))
  })
}
