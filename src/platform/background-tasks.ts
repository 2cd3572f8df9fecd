/** In the browser, tasks run as long as the page is open, in sight or not. A closed page does nothing. */
const tasks = new Map<string, () => Promise<unknown>>()

export const defineTask = (name: string, run: () => Promise<unknown>): void => void tasks.set(name, run)

/** Runs the task again and again, never more often than asked. */
export async function registerTask(
  name: string,
  { minimumIntervalMinutes }: { minimumIntervalMinutes: number },
) {
  const run = tasks.get(name)
  if (!run) throw new Error(`The background task ${name} is not defined`)
  const again = () => setTimeout(() => void run().finally(again), minimumIntervalMinutes * 60_000)
  again()
}
