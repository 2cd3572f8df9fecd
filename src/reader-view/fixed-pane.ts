import type { LoadedChapter } from './chapter-loader.ts'
import { createFixedPages } from './layout-library.ts'
import { pageDocument, type PageDocument, type Pane, type PaneNeeds } from './pane.ts'

/** One page of a fixed size that fills the view, or two side by side. */
export async function openFixedPane(
  { book, container, stretch, direction }: PaneNeeds,
  loading: Promise<LoadedChapter[]>,
): Promise<Pane> {
  const loaded = await loading
  const pages = createFixedPages()
  const documents: PageDocument[] = []
  pages.addEventListener('load', (event) => {
    const { doc, index } = (event as CustomEvent<{ doc: Document; index: number }>).detail
    documents.push(pageDocument(stretch.chapters[index]!, doc))
  })
  const isPair = loaded.length > 1
  const sides = ['left', 'right'] as const
  pages.open({
    // the stretch already names its pages from left to right
    dir: 'ltr',
    sections: loaded.map(({ address }, index) => ({
      load: () => address,
      pageSpread: isPair ? sides[index] : 'center',
    })),
    rendition: {
      spread: isPair ? 'both' : 'none',
      viewport: book.manifest.metadata.presentation.viewport,
    },
  })
  container.append(pages)
  await pages.goTo({ index: 0 })
  if (direction === 'rtl') documents.reverse()
  return {
    stretch,
    element: container,
    documents,
    canTurn: () => false,
    turn: () => false,
    goTo() {},
    settle: () => 0,
    isSettled: () => true,
    shows: () => true,
    shift: null,
    restyle() {},
    close() {
      pages.destroy()
      container.remove()
      for (const { release } of loaded) release()
    },
  }
}
