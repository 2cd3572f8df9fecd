import { sharedValue } from '#app/ui/hooks/shared-value.ts'

/** Null until the user has shown or hidden the menus since the reader was opened. */
const override = sharedValue<boolean | null>(null)
let lastWritten: boolean | null = null

type Stored = boolean | null | undefined

/** Whether the reader's menus show. `stored` is the preference `showVoduroUi`. */
export const useVoduroUi = (stored: Stored): boolean => override.useValue() ?? stored === true
export const resolveVoduroUi = (stored: Stored): boolean => override.read() ?? stored === true
export const setVoduroUi = (value: boolean): void => override.set(value)

export function toggleVoduroUi(stored: Stored): boolean {
  const next = !resolveVoduroUi(stored)
  setVoduroUi(next)
  return next
}

/** Stores the user's choice if it is new. Deferred to here so that a tap on the page costs no write. */
export function flushVoduroUi(stored: Stored, write: (value: boolean) => unknown): void {
  const value = override.read()
  if (value === null || value === lastWritten || value === (stored === true)) return
  lastWritten = value
  write(value)
}

export function resetVoduroUi(): void {
  lastWritten = null
  override.set(null)
}
