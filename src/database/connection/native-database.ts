import { database } from '#app/platform/storage/database.ts'

export type Row = Record<string, unknown>

/**
 * The result of a statement. Its rows stay arrays until records are requested, because the query builder's plugins
 * create the final records from them in one pass. So a result can be cached and shared: every reader gets its own
 * records.
 */
export class StatementResult {
  readonly columns: readonly string[]
  readonly values: readonly unknown[][]
  readonly rowsAffected: number
  readonly insertId: bigint

  constructor(
    columns: readonly string[] | null,
    values: readonly unknown[][] | null,
    changes: number,
    insertId: number,
  ) {
    this.columns = columns ?? []
    this.values = values ?? []
    this.rowsAffected = changes
    this.insertId = BigInt(insertId)
  }
  get numAffectedRows() {
    return BigInt(this.rowsAffected)
  }
  get rows(): Row[] {
    return this.records(this.columns, (text) => text)
  }
  /** `convert` gets each text and the index of its column. */
  records(names: readonly string[], convert: (text: string, column: number) => unknown): Row[] {
    // Filling copies of a blank record is five times as fast as adding 28 fields to an empty one
    const blank: Row = Object.fromEntries(names.map((name) => [name, null]))
    return this.values.map((from) => {
      const record = { ...blank }
      for (let column = 0; column < names.length; column++) {
        const value = from[column]
        if (value !== null)
          record[names[column]!] = typeof value === 'string' ? convert(value, column) : value
      }
      return record
    })
  }
}

export type Statement = [sql: string, parameters: readonly unknown[]]

export type NativeDatabase = ReturnType<typeof openDatabase>

/** Usable at once: what is sent before the file is open waits for it, in order. */
export function openDatabase(name: string, { readOnly = false } = {}) {
  const opening = database.open(name, readOnly)
  // The error is reported to each statement
  opening.catch(() => {})
  return {
    /** Runs the statements of `before` first. Their results are dropped. */
    async execute(
      sql: string,
      parameters: readonly unknown[] = [],
      before?: readonly Statement[],
    ): Promise<StatementResult> {
      return new StatementResult(...(await database.execute(await opening, sql, parameters, before)))
    },
    /** Several statements without parameters; nothing comes back. */
    runScript: async (sql: string): Promise<null> => database.runScript(await opening, sql),
    close: async (): Promise<void> => database.close(await opening),
  }
}
