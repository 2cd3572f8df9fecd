let done = false
let open: () => void
const completed = new Promise<void>((resolve) => (open = resolve))

/** Lets every statement of `db` through that waited for the library to be up to date. It never closes again. */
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
