import { Children, Fragment, isValidElement, type ReactNode } from 'react'
import {
  SettingsDescription,
  SettingsDivider,
  SettingsListCard,
  SettingsSection,
} from '#app/ui/settings/sections.tsx'

/** A labelled card with dividers between its rows, and a note below it. */
export function CardSection({
  label,
  note,
  children,
}: {
  label: string
  note?: string | null
  children?: ReactNode
}) {
  const rows = Children.toArray(children).filter(isValidElement)
  return (
    <SettingsSection label={label}>
      {rows.length > 0 && (
        <SettingsListCard tone="glass" role="group" aria-label={label}>
          {rows.map((row, index) => (
            <Fragment key={row.key}>
              {index > 0 && <SettingsDivider />}
              {row}
            </Fragment>
          ))}
        </SettingsListCard>
      )}
      {!!note && <SettingsDescription>{note}</SettingsDescription>}
    </SettingsSection>
  )
}
