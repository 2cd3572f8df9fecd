/** What is sent of an error to another process or to the page. */
export function failure(error: unknown): { message: string; code?: string } {
  if (!(error instanceof Error)) return { message: String(error) }
  const { message, code } = error as NodeJS.ErrnoException
  return { message, code }
}
