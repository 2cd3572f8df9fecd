import { openFixedPane } from './fixed-pane.ts'
import { openFlowingPane } from './flowing-pane.ts'
import type { Pane, PaneNeeds } from './pane.ts'

export async function openPane(needs: PaneNeeds): Promise<Pane> {
  const { loader, section, book } = needs
  const loading = Promise.all(
    section.chapters.map((chapter) => loader.load(book.manifest.readingOrder[chapter]!, section.fixed)),
  )
  try {
    return await (section.fixed ? openFixedPane(needs, loading) : openFlowingPane(needs, loading))
  } catch (error) {
    void loading.then((chapters) => chapters.forEach(({ release }) => release())).catch(() => {})
    throw error
  }
}
