const mathml = 'http://www.w3.org/1998/Math/MathML'

/** Browsers no longer support `mfenced`, and show its terms without brackets and commas. This replaces it by a row with both. */
export function expandFences(chapter: Document): void {
  const operator = (text: string) => {
    if (!text) return []
    const element = chapter.createElementNS(mathml, 'mo')
    element.textContent = text
    return [element]
  }
  for (const fenced of Array.from(chapter.getElementsByTagNameNS(mathml, 'mfenced'))) {
    const separators = (fenced.getAttribute('separators') ?? ',').match(/\S/gu) ?? []
    // The last separator is repeated for all further terms
    const terms = Array.from(fenced.children).flatMap((term, index) =>
      index ? [...operator(separators[index - 1] ?? separators.at(-1) ?? ''), term] : [term],
    )
    const row = chapter.createElementNS(mathml, 'mrow')
    for (const attribute of fenced.attributes) row.setAttributeNode(attribute.cloneNode() as Attr)
    row.append(
      ...operator(fenced.getAttribute('open') ?? '('),
      ...terms,
      ...operator(fenced.getAttribute('close') ?? ')'),
    )
    fenced.replaceWith(row)
  }
}
