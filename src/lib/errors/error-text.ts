import { recordOf } from '#app/lib/json/loose-json.ts'
import { redactLogValue } from './redaction.ts'

/** Replaces values that JSON doesn't support: errors and bigints. */
const sayable = (name: string, value: unknown) =>
  value instanceof Error || typeof value === 'bigint' ? String(value) : redactLogValue(name, value)

/** Converts anything that was thrown or logged to text. Never throws. */
export function errorText(value: unknown): string {
  if (typeof value === 'string') return value
  try {
    if (value instanceof Error) return value.stack ? `${value}\n${value.stack}` : String(value)
    return JSON.stringify(value, sayable) ?? String(value)
  } catch {
    return Object.prototype.toString.call(value)
  }
}

/**
 * Takes an error, or the text that is left of it. SQLite's has no code for this. With the status of an answer, it is the
 * server's disk that is full.
 */
export const isDiskFull = (error: unknown): boolean =>
  typeof recordOf(error).status !== 'number' &&
  /ENOSPC|No space left|disk is full|enough free space on this device/i.test(errorText(error))
export const DISK_FULL_MESSAGE =
  "There isn't enough free space on this device. Free some space and try again."

function messageOf(value: unknown): string {
  if (value instanceof Error) return value.message
  if (typeof value !== 'object' || value === null) return String(value)
  const { error, message, data }: { error?: unknown; message?: unknown; data?: unknown } = value
  const text = [error, message, data].find((member) => typeof member === 'string' && member !== '')
  return errorText(text ?? value)
}

/** A failure in one line for the user: a thrown error, or the error record of an endpoint. */
export function syncErrorMessage(value: unknown): string {
  const message = messageOf(value)
  // A longer message says it already
  return isDiskFull(value) && !message.includes(DISK_FULL_MESSAGE) ? DISK_FULL_MESSAGE : message
}

/** Ends a message so that another sentence can follow. Those of the network have no full stop. */
export const asSentence = (message: string): string => (/[.!?…]$/.test(message) ? message : `${message}.`)

/** Whether the library can't be written: its disk is full, damaged, or read-only, as systems make it after an error. */
export const isUnwritable = (error: unknown): boolean =>
  isDiskFull(error) || /disk I\/O error|readonly database|unable to open database file/.test(errorText(error))

/** Whether SQLite can't read a file any more. */
export const isDamaged = (error: unknown): boolean => /malformed|not a database/.test(errorText(error))
