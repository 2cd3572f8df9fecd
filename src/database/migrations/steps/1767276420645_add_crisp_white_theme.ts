/*
 * Appends a black-on-white theme to the stored color themes and, on an e-ink device whose light
 * theme is 'Day', selects it. `down` removes the theme only if it is still the last one and
 * unchanged, so edited lists stay as they are.
 */
import { readPreference, readThemes, writePreference } from '#app/database/migrations/preference-rows.ts'
import type { Handle } from '#app/database/migrations/statements.ts'
import { facts } from '#app/platform/bridge/device.ts'

type Theme = { name: string; foreground: string; background: string; isDark: boolean }

const crispWhite = (name: string): Theme => ({
  name,
  foreground: '#000000',
  background: '#FFFFFF',
  isDark: false,
})
const [name, nameIfTaken] = ['Crisp White', 'Crisp White (default)']

/** Returns whether the device has an e-ink screen, for which black on white is best. */
const isInkReader = (manufacturer: string | null) =>
  ['onyx', 'boox', 'meebook'].some((maker) => manufacturer?.toLowerCase().includes(maker))

export async function up(db: Handle) {
  const themes = await readThemes<Theme>(db)
  if (!themes) return
  // `lightTheme` refers to a theme by its name, so names should not repeat. If the list already
  // has a 'Crisp White', the added one becomes 'Crisp White (default)'.
  const added = crispWhite(themes.some((theme) => theme.name === name) ? nameIfTaken : name)
  await writePreference(db, 'colorThemes', [...themes, added])
  if (isInkReader(facts().manufacturer) && (await readPreference(db, 'lightTheme')) === 'Day')
    await writePreference(db, 'lightTheme', added.name)
}

export async function down(db: Handle) {
  const themes = await readThemes<Theme>(db)
  const last = JSON.stringify(themes?.at(-1))
  // Compares JSON text, so the order of the keys counts as well as their values. Without stored
  // themes `last` is undefined and nothing matches.
  const added = [nameIfTaken, name].find((each) => JSON.stringify(crispWhite(each)) === last)
  if (!themes || !added) return
  await writePreference(db, 'colorThemes', themes.slice(0, -1))
  // Otherwise the preference would go on naming a theme that is no longer in the list.
  if ((await readPreference(db, 'lightTheme')) === added) await writePreference(db, 'lightTheme', 'Day')
}
