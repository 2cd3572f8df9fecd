const cleanUps = new Set<() => unknown>()

/** Services name here what must not outlive the page that asked for it: transactions, open files, transfers. */
export const onPageGone = (run: () => unknown) => void cleanUps.add(run)

export async function pageGone() {
  const all = await Promise.allSettled([...cleanUps].map(async (run) => run()))
  for (const one of all) if (one.status === 'rejected') console.error(one.reason)
}

const starts = new Set<() => void>()
/** For work that an earlier page left unfinished. */
export const onPageOpened = (run: () => void) => void starts.add(run)
export function pageOpened(): void {
  for (const run of starts) run()
}
