import type { DatabaseSync } from 'node:sqlite'
import { comparableName, foldText, sortKey } from '#app/lib/comparable-text.ts'
import { decodeReferences } from '#app/lib/markup.ts'

/** Lets queries use the forms of `comparable-text.ts`. */
export function addTextFunctions(database: DatabaseSync): void {
  const forms = {
    folded: (text: string) => foldText(decodeReferences(text)),
    sort_key: sortKey,
    comparable_name: (name: string) => comparableName(name) || name,
  }
  for (const [name, form] of Object.entries(forms))
    database.function(name, { deterministic: true }, (text) => (typeof text === 'string' ? form(text) : text))
}
