let done = false
let open: () => void
const completed = new Promise<void>((resolve) => (open = resolve))

/** Lets the statements of `db` through, which wait until the library is migrated. */
export function markMigrationsComplete(): void {
  done = true
  open()
}
export const areMigrationsComplete = (): boolean => done
export const migrationsCompleted = (): Promise<void> => completed

/** For background work that skips its turn when the library isn't ready in time. */
export function migrationsCompletedWithin(ms: number): Promise<boolean> {
  if (done) return Promise.resolve(true)
  return new Promise((resolve) => {
    const late = setTimeout(() => resolve(false), ms)
    void completed.then(() => {
      clearTimeout(late)
      resolve(true)
    })
  })
}
