import { chunk } from 'es-toolkit/array'
import { noop } from 'es-toolkit/function'
import { files } from '#app/platform/storage/files.ts'
import { parseTableDump, type TableDump } from './archive-format.ts'
import { readJson } from './backup-folder.ts'
import { ROWS_AT_ONCE } from './table-dump.ts'

/*
 * Reads and writes "tables.json". It is ordinary JSON, but with one line per page of rows, so that it can be read in
 * pages: parsing a large library at once would freeze the app.
 */

const BYTES_AT_ONCE = 1 << 20
const tableStart = /^,?"(\w+)":\[$/

function* linesOf(dump: TableDump): Generator<string> {
  yield '{'
  for (const [tableNumber, [table, rows]] of Object.entries(dump).entries()) {
    yield `${tableNumber ? ',' : ''}"${table}":[`
    for (const [pageNumber, page] of chunk(rows ?? [], ROWS_AT_ONCE).entries())
      yield `${pageNumber ? ',' : ''}${JSON.stringify(page).slice(1, -1)}`
    yield ']'
  }
  yield '}'
}

/** The file must not exist yet. */
export async function writeTablesFile(uri: string, dump: TableDump): Promise<void> {
  let writing = Promise.resolve()
  let text = ''
  for (const line of linesOf(dump)) {
    text += `${line}\n`
    if (text.length < BYTES_AT_ONCE / 4) continue
    // The next lines are prepared while these are written
    await writing
    writing = files.append(uri, text)
    text = ''
  }
  await writing
  await files.append(uri, text)
}

/** Yields only lines that end with a line break. */
async function* readLines(uri: string): AsyncGenerator<string> {
  const { handle, size } = await files.openToRead(uri)
  const decoder = new TextDecoder()
  let unfinished = ''
  const readFrom = async (from: number) =>
    from < size ? files.read(handle, from, Math.min(BYTES_AT_ONCE, size - from)) : new Uint8Array()
  let reading = readFrom(0)
  try {
    for (let from = 0; from < size; from += BYTES_AT_ONCE) {
      const bytes = await reading
      reading = readFrom(from + BYTES_AT_ONCE)
      const lines = decoder.decode(bytes, { stream: true }).split('\n')
      lines[0] = unfinished + lines[0]
      unfinished = lines.pop()!
      yield* lines
    }
  } finally {
    await reading.catch(noop)
    await files.close(handle)
  }
}

/** Throws for a file with another layout or a missing end. */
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
