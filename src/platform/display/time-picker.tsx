import { twoDigits } from '#app/lib/text/format.ts'

/** The platform's own picker for a time of day. Only the hour and the minute of the date change. */
export function TimePicker({
  value,
  onChange,
  label,
  compact = false,
}: {
  value: Date
  onChange: (time: Date) => void
  label: string
  /** Small enough for the end of a row. */
  compact?: boolean
}) {
  return (
    <input
      type="time"
      required
      aria-label={label}
      className={`bg-secondary text-foreground self-center font-sans tabular-nums ${compact ? 'rounded-lg px-3 py-1.5 text-base' : 'rounded-2xl px-5 py-3 text-4xl'}`}
      // Not controlled: a half-typed time has no value, and would be overwritten
      defaultValue={`${twoDigits(value.getHours())}:${twoDigits(value.getMinutes())}`}
      onChange={({ target }) => {
        if (!target.value) return
        const [hours = 0, minutes = 0] = target.value.split(':').map(Number)
        onChange(new Date(new Date(value).setHours(hours, minutes, 0, 0)))
      }}
    />
  )
}
