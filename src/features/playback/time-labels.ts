import { clamp } from 'es-toolkit/math'
import { twoDigits } from '#app/lib/text/format.ts'

/** A minute counts once it is over, in every time that is shown and in the daily goal. */
export const wholeMinutes = (seconds: number): number => Math.floor(Math.max(0, seconds) / 60)

/** Times are shown as listening time: divided by the speed. */
function splitTime(seconds: number, rate: number) {
  const whole = Math.floor(Math.max(0, seconds) / rate)
  return { hours: Math.floor(whole / 3600), minutes: wholeMinutes(whole) % 60, secs: whole % 60 }
}

/** "1:02:05" or "1:05". */
export function formatTime(seconds: number, rate = 1): string {
  const { hours, minutes, secs } = splitTime(seconds, rate)
  return `${hours ? `${hours}:${twoDigits(minutes)}` : minutes}:${twoDigits(secs)}`
}

/** "1 hr 2 min" or "2 min". */
export function formatTimeHuman(seconds: number, rate = 1): string {
  const { hours, minutes } = splitTime(seconds, rate)
  return hours ? `${hours} hr ${minutes} min` : `${minutes} min`
}

/** 100 only when nothing is left; null when the length isn't known. */
export function percentComplete(remaining: number, total: number): number | null {
  if (!Number.isFinite(total) || total <= 0 || !Number.isFinite(remaining)) return null
  const left = clamp(remaining, 0, total)
  return left === 0 ? 100 : Math.min(99, Math.round(((total - left) / total) * 100))
}

export function listenRemainingLabel(time: {
  remainingSeconds: number
  totalSeconds: number
  rate: number
}): string {
  const left = `${formatTimeHuman(time.remainingSeconds, time.rate)} left`
  const percent = percentComplete(time.remainingSeconds, time.totalSeconds)
  return percent === null ? left : `${left} · ${percent}%`
}
