import { chunk } from 'es-toolkit/array'
import { files } from '#app/platform/storage/files.ts'
import { parseTableDump, type TableDump } from './archive-format.ts'
import { readJson } from './backup-folder.ts'
import { ROWS_AT_ONCE } from './table-dump.ts'

/*
 * "tables.json" is ordinary JSON. It is written with each page of rows on a line of its own, so that it can be read
 * page by page too: parsing a large library in one go would freeze the app.
 */

const BYTES_AT_ONCE = 1 << 20
const tableStart = /^,?"(\w+)":\[$/

export async function writeTablesFile(uri: string, dump: TableDump): Promise<void> {
  const handle = await files.openToWrite(uri)
  const writeLine = (text: string) => files.write(handle, new TextEncoder().encode(`${text}\n`))
  try {
    await writeLine('{')
    for (const [tableNumber, [table, rows]] of Object.entries(dump).entries()) {
      await writeLine(`${tableNumber ? ',' : ''}"${table}":[`)
      for (const [pageNumber, page] of chunk(rows ?? [], ROWS_AT_ONCE).entries())
        await writeLine(`${pageNumber ? ',' : ''}${JSON.stringify(page).slice(1, -1)}`)
      await writeLine(']')
    }
    await writeLine('}')
  } finally {
    await files.close(handle)
  }
}

/** Only those that end in a line break. */
async function* readLines(uri: string): AsyncGenerator<string> {
  const { handle, size } = await files.openToRead(uri)
  const decoder = new TextDecoder()
  let unfinished = ''
  try {
    for (let from = 0; from < size; from += BYTES_AT_ONCE) {
      const bytes = await files.read(handle, from, Math.min(BYTES_AT_ONCE, size - from))
      const lines = decoder.decode(bytes, { stream: true }).split('\n')
      lines[0] = unfinished + lines[0]
      unfinished = lines.pop()!
      yield* lines
    }
  } finally {
    await files.close(handle)
  }
}

/** Throws for a file that is laid out otherwise, or cut off. */
async function readByLines(uri: string): Promise<unknown> {
  const tables = new Map<string, unknown[]>()
  let rows: unknown[] | null = null
  for await (const line of readLines(uri)) {
    const table = tableStart.exec(line)?.[1]
    if (rows && line === ']') rows = null
    else if (rows) rows.push(...JSON.parse(`[${line.replace(/^,/, '')}]`))
    else if (table) tables.set(table, (rows = []))
    else if (line === '}') return Object.fromEntries(tables)
    else if (line !== '{') break
  }
  throw new Error('Not written line by line')
}

export const readTablesFile = async (uri: string): Promise<TableDump> =>
  parseTableDump(await readByLines(uri).catch(() => readJson(uri)))
