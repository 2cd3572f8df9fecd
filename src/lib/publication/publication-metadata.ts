import type { Contributor, Localized } from '#host/publications/manifest.ts'

/** The text in that language, else in the first that there is. */
export function parseLocalizedString(value: Localized | null | undefined, language = 'en-US'): string {
  if (typeof value === 'string') return value
  return value?.[language] ?? Object.values(value ?? {})[0] ?? ''
}

export type Author = { name: string; file_as: string; role: string | null }

export function readiumToStorytellerAuthors(
  contributors: string | Contributor | (string | Contributor)[] | null | undefined,
): Author[] {
  return [contributors ?? []].flat().map((one) => {
    if (typeof one === 'string') return { name: one, file_as: one, role: null }
    return {
      name: parseLocalizedString(one.name),
      file_as: parseLocalizedString(one.sortAs ?? one.name),
      role: Array.isArray(one.role) ? one.role.join(', ') : (one.role ?? null),
    }
  })
}
