const cleanUps = new Set<() => unknown>()

/** Registers what to do when the page has gone, such as ending its transactions and transfers. */
export const onPageGone = (run: () => unknown) => void cleanUps.add(run)

export async function pageGone() {
  const all = await Promise.allSettled([...cleanUps].map(async (run) => run()))
  for (const one of all) if (one.status === 'rejected') console.error(one.reason)
}

const starts = new Set<() => void>()
/** Registers what to do when a page opens, such as continuing unfinished work. */
export const onPageOpened = (run: () => void) => void starts.add(run)
export function pageOpened(): void {
  for (const run of starts) run()
}
