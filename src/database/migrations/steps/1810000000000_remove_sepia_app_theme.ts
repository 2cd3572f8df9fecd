import { readPreference, readThemes, writePreference } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'

type Theme = { name: string }

export async function up(db: Handle) {
  const themes = await readThemes<Theme>(db)
  const kept = themes?.filter(({ name }) => name !== 'Sepia')
  if (kept?.length !== themes?.length) await writePreference(db, 'colorThemes', kept)
  for (const [preference, instead] of [
    ['lightTheme', 'Day'],
    ['darkTheme', 'Night'],
  ] as const)
    if ((await readPreference(db, preference)) === 'Sepia') await writePreference(db, preference, instead)
}

export async function down(db: Handle) {
  const themes = await readThemes<Theme>(db)
  if (!themes || themes.some(({ name }) => name === 'Sepia')) return
  const sepia = { name: 'Sepia', foreground: '#6d4b40', background: '#fff9db', isDark: false }
  await writePreference(db, 'colorThemes', [...themes, sepia])
}
