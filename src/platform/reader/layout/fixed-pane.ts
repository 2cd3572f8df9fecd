/*
 * Waits for the loaded chapters, hands their addresses to the foliate element and collects a
 * document from each of its load events. The pane is returned once the first navigation has
 * settled and the collected documents are styled. Its closures share the requested page: `goTo`
 * sets it, while focusing and `documentAtPlace` read it and fall back to the first document.
 */
import type { LoadedChapter } from '#app/platform/reader/document/chapter-loader.ts'
import { createFixedPages } from './fixed-pages.ts'
import { paper } from './page-styles.ts'
import { pageDocument, type PageDocument, type Pane, type PaneNeeds, type LayoutSettings } from './pane.ts'

/** One page of a fixed size that fills the view, or two side by side. */
export async function openFixedPane(
  { book, container, section, direction, layoutSettings }: PaneNeeds,
  loading: Promise<LoadedChapter[]>,
): Promise<Pane> {
  const loaded = await loading
  const pages = createFixedPages()
  const documents: PageDocument[] = []
  let requested: PageDocument | undefined
  const applyStyles = ({ doc }: PageDocument, { marks }: LayoutSettings) => {
    // Reusing the element by its id lets `relayout` replace the earlier marks instead of piling up
    // styles.
    const style = doc.getElementById('lectern-marks') ?? doc.createElement('style')
    style.id = 'lectern-marks'
    style.textContent = marks
    doc.head?.append(style)
    // Fixed pages are made for white paper, whatever colours the user has chosen
    const frame = doc.defaultView?.frameElement as HTMLElement | null
    if (frame) frame.style.background = paper.background
  }
  // Must be registered before `open` and `goTo`, or a page that loads early would be missing from
  // `documents`.
  pages.addEventListener('load', (event) => {
    const { doc, index } = (event as CustomEvent<{ doc: Document; index: number }>).detail
    documents.push(pageDocument(section.chapters[index]!, doc))
  })
  const alone = section.side ?? 'center'
  // Two chapters become left and right. A single one with side "left" still gives spread "both",
  // and without a side it is centred with "none".
  const sides = loaded.length > 1 ? (['left', 'right'] as const) : ([alone] as const)
  pages.open({
    // The section already contains its pages from left to right
    dir: 'ltr',
    sections: loaded.map(({ address }, index) => ({
      load: address,
      pageSpread: sides[index],
    })),
    rendition: {
      spread: sides[0] === 'center' ? 'none' : 'both',
      viewport: book.manifest.metadata.presentation.viewport,
    },
  })
  pages.dataset.holdsFrames = ''
  pages.focus = () => (requested ?? documents[0])?.doc.defaultView?.focus()
  container.append(pages)
  await pages.goTo({ index: 0 })
  // Puts the right-hand page first, as it is read first, so the fallback to `documents[0]` picks
  // it.
  if (direction === 'rtl') documents.reverse()
  for (const page of documents) applyStyles(page, layoutSettings)
  return {
    section,
    element: container,
    documents,
    canTurn: () => false,
    scroller: null,
    turn: () => false,
    goTo(_, document) {
      requested = document
    },
    documentAtPlace: () => requested ?? documents[0],
    pageStart: () => 0,
    isShown: () => true,
    shift: null,
    relayout: (next) => documents.forEach((page) => applyStyles(page, next)),
    close() {
      pages.destroy()
      container.remove()
      for (const { release } of loaded) release()
    },
  }
}
