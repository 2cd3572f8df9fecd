import type { DatabaseSync } from 'node:sqlite'
import { comparableName, foldText, memoizeText, sortKey } from '#app/lib/text/comparable-text.ts'
import { decodeReferences } from '#app/lib/text/markup.ts'

const folded = memoizeText((text) => foldText(decodeReferences(text)))

/** Lets queries use the forms of `comparable-text.ts`. */
export function addTextFunctions(database: DatabaseSync): void {
  const forms = {
    sort_key: sortKey,
    comparable_name: (name: string) => comparableName(name) || name,
  }
  for (const [name, form] of Object.entries(forms))
    database.function(name, { deterministic: true }, (text) => (typeof text === 'string' ? form(text) : text))
  database.function('contains_folded', { deterministic: true }, (text, part) =>
    typeof text === 'string' ? Number(folded(text).includes(part as string)) : null,
  )
}
