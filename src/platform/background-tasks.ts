/** In the browser, tasks run while the page is open, visible or not. */
const tasks = new Map<string, () => Promise<unknown>>()

export const defineTask = (name: string, run: () => Promise<unknown>): void => void tasks.set(name, run)

/** Runs the task repeatedly, at most as often as asked. */
export async function registerTask(
  name: string,
  { minimumIntervalMinutes }: { minimumIntervalMinutes: number },
) {
  const run = tasks.get(name)
  if (!run) throw new Error(`The background task ${name} is not defined`)
  const again = () => setTimeout(() => void run().finally(again), minimumIntervalMinutes * 60_000)
  again()
}
