/** The platform's own picker for a day, written as "2024-05-17". An empty text is no day. */
export const DatePicker = ({
  value,
  onChange,
  label,
}: {
  value: string
  onChange: (day: string) => void
  label: string
}) => (
  <input
    type="date"
    max="9999-12-31"
    aria-label={label}
    className="bg-secondary text-foreground rounded-lg px-3 py-1.5 font-sans text-base tabular-nums"
    // Not controlled: a half-typed day has no value, and would be overwritten
    defaultValue={value}
    onChange={({ target }) => onChange(target.value)}
  />
)
