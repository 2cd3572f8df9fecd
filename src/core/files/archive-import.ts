import { files } from '#app/platform/storage/files.ts'

export const parentOf = (url: string): string => url.replace(/\/$/, '').replace(/[^/]*$/, '')

type Places = { archive: string; extracted: string }
/** Where an import is built until it is whole. */
export const partialPathsFor = ({ archive, extracted }: Places): Places => ({
  archive: `${archive}.partial`,
  extracted: `${extracted.replace(/\/$/, '')}.partial/`,
})

export type ArchiveImport = Places & {
  source: string
  /** Only for files that the app itself has put down. */
  moveSource?: boolean
}
type Steps = {
  copy: (from: string, to: string) => Promise<unknown>
  extract: (archive: string, folder: string) => Promise<unknown>
  /** Runs each stage, to measure it. */
  time?: <T>(stage: 'copy' | 'extract', work: () => Promise<T>) => Promise<T>
}

/** Takes in an archive and what it holds: both appear once they are complete, and what was there before stays till then. */
export async function importArchiveAtomically(
  { source, archive, extracted, moveSource }: ArchiveImport,
  { copy, extract, time = (_, work) => work() }: Steps,
): Promise<void> {
  const partial = partialPathsFor({ archive, extracted })
  const removePartial = () =>
    Promise.all(Object.values(partial).map((path) => files.deleteAsync(path, { idempotent: true })))
  await removePartial()
  for (const path of [archive, extracted])
    await files.makeDirectoryAsync(parentOf(path), { intermediates: true })
  try {
    await time('copy', () =>
      moveSource ? files.moveAsync({ from: source, to: partial.archive }) : copy(source, partial.archive),
    )
    await time('extract', async () => {
      await files.makeDirectoryAsync(partial.extracted, { intermediates: true })
      await extract(partial.archive, partial.extracted)
    })
    // moving replaces what stands there
    await files.moveAsync({ from: partial.archive, to: archive })
    await files.moveAsync({ from: partial.extracted, to: extracted })
  } catch (error) {
    await removePartial().catch(() => {})
    throw error
  }
}
