import { CamelCasePlugin, type PluginTransformResultArgs, type QueryResult } from 'kysely'
import { type Row, StatementResult } from './native-database.ts'

/** Columns with titles, names and messages are never parsed as JSON: a book can be titled "[1984]". */
const holdsWords = (column: string) =>
  /(?:title|name|author|file_as|label|description|bio|note|canonical|surface|error|reason|id)$/i.test(column)
const looksLikeJson = (text: string) =>
  (text[0] === '{' && text.endsWith('}')) || (text[0] === '[' && text.endsWith(']'))

/** JSON columns that arrive as text within the JSON of a subquery. */
const jsonColumns = new Set([
  'audioManifest',
  'capabilities',
  'chapters',
  'clips',
  'epubManifest',
  'fields',
  'firstLocator',
  'heardPage',
  'locator',
  'manifest',
  'plexConnections',
  'positions',
  'settledLocator',
  'userPermissions',
])
function parseWithin(value: unknown): void {
  if (typeof value !== 'object' || value === null) return
  const record = value as Row
  for (const key of Object.keys(record)) {
    const inner = record[key]
    if (typeof inner !== 'string') parseWithin(inner)
    else if (jsonColumns.has(key)) record[key] = parsed(inner)
  }
}
function parsed(text: string): unknown {
  if (!looksLikeJson(text)) return text
  try {
    const found: unknown = JSON.parse(text)
    if (text.includes('":"{') || text.includes('":"[')) parseWithin(found)
    return found
  } catch {
    return text
  }
}

/** Converts column names (`server_uuid` to `serverUuid`) and parses JSON columns, in one pass. */
export class RowConversion extends CamelCasePlugin {
  override async transformResult({ result }: PluginTransformResultArgs): Promise<QueryResult<Row>> {
    if (!(result instanceof StatementResult)) return result
    const { columns, numAffectedRows, insertId } = result
    const names = columns.map((column) => this.camelCase(column))
    const words = columns.map(holdsWords)
    const rows = result.records(names, (text, column) => (words[column] ? text : parsed(text)))
    return { rows, numAffectedRows, insertId }
  }
}
