import { showAlert } from '#app/platform/display/dialogs.ts'
import { ChoiceMenu } from '#app/ui/menus/choice-menu.tsx'
import { SettingsChoiceRow, SettingsControlRow } from '#app/ui/settings/sections.tsx'
import { SettingValueText } from './sheet-rows.tsx'

export type Choice<Value> = { label: string; value: Value }

/** A row of a settings page: a menu on Android, a dialog elsewhere. */
export function DialogChoiceRow<Value extends string | null>({
  title,
  dialog,
  valueLabel,
  options,
  selected,
  onSelect,
  className,
}: {
  title: string
  dialog: { title: string; message: string }
  valueLabel: string
  options: Choice<Value>[]
  selected: Value
  onSelect: (value: Value) => void
  className?: string
}) {
  const ask = async () => {
    const answer = await showAlert(dialog.title, dialog.message, [
      { text: 'Cancel', style: 'cancel' },
      ...options.map(({ label, value }) => ({ text: label, isPreferred: value === selected })),
    ])
    const chosen = options.find(({ label }) => label === answer)
    if (chosen && chosen.value !== selected) onSelect(chosen.value)
  }
  return (
    <SettingsChoiceRow
      title={title}
      valueLabel={valueLabel}
      options={options}
      selected={selected}
      onSelect={onSelect}
      onPressIOS={() => void ask()}
      chevron
      className={className}
    />
  )
}

/** A compact row of the reader's sheet that opens a menu of its options. */
export function MenuChoiceRow<Value>({
  label,
  valueLabel,
  ...choice
}: {
  label: string
  valueLabel: string
  options: Choice<Value>[]
  selected: Value
  onSelect: (value: Value) => unknown
}) {
  return (
    <ChoiceMenu accessibilityLabel={`${label}, ${valueLabel}`} {...choice}>
      <SettingsControlRow
        density="compact"
        label={label}
        control={<SettingValueText>{valueLabel}</SettingValueText>}
      />
    </ChoiceMenu>
  )
}
