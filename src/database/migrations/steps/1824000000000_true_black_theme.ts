import { readPreference, readThemes, writePreference } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

type Theme = { name: string; foreground: string; background: string; isDark: boolean }

const names = ['True Black', 'True Black (default)']
const colors = { foreground: '#f1f3f5', background: '#000000', isDark: true }
const isOurs = (theme: Theme) =>
  names.includes(theme.name) &&
  theme.foreground === colors.foreground &&
  theme.background === colors.background &&
  theme.isDark

export async function up(db: Handle) {
  const themes = await readThemes<Theme>(db)
  if (!themes || themes.some(isOurs)) return
  const name = names.find((free) => themes.every((theme) => theme.name !== free))
  if (name) await writePreference(db, 'colorThemes', [...themes, { name, ...colors }])
}

export async function down(db: Handle) {
  const themes = await readThemes<Theme>(db)
  const ours = themes?.filter(isOurs)
  if (!themes || !ours?.length) return
  const kept = themes.filter((theme) => !isOurs(theme))
  await writePreference(db, 'colorThemes', kept)
  const dark = await readPreference(db, 'darkTheme')
  if (ours.some((theme) => theme.name === dark)) await writePreference(db, 'darkTheme', 'Night')
}
