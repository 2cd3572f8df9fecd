import { type NativeDatabase, StatementResult } from './native-database.ts'
import { readCache } from './read-cache.ts'
import { changesSchema } from './sql-text.ts'
import { BEGIN_TRANSACTION_SQL } from './sqlite-driver.ts'

const asPartOfStep: Record<string, string> = {
  [BEGIN_TRANSACTION_SQL]: 'savepoint part',
  commit: 'release part',
  rollback: 'rollback to part; release part',
}
const foreignKeys = /^\s*pragma\s+foreign_keys\s*=\s*(\w+)/i

/**
 * Runs a migration step as one transaction: the transactions in it become savepoints. It begins with the first
 * statement that isn't a pragma, since SQLite ignores `foreign_keys` within a transaction. Statements that only create
 * or change tables have no result, so they are sent together with the next one.
 */
export function stepwise(database: NativeDatabase) {
  let inStep = false
  let begun = false
  let foreignKeysOff = false
  let waiting: string[] = []

  async function sendWaiting(): Promise<void> {
    const script = waiting.join(';\n')
    waiting = []
    if (script) await database.runScript(script)
  }
  function begin(): void {
    if (!begun) waiting.push(BEGIN_TRANSACTION_SQL)
    begun = true
  }

  async function execute(sql: string, parameters: readonly unknown[] = []): Promise<StatementResult> {
    if (!inStep) return database.execute(sql, parameters)
    const switched = foreignKeys.exec(sql)?.[1]
    if (switched) {
      const off = /off|0/i.test(switched)
      if (off && begun)
        throw new Error('A migration must switch foreign keys off before it does anything else')
      foreignKeysOff ||= off
      return database.execute(sql)
    }
    if (!/^\s*pragma\b/i.test(sql)) begin()
    const silent = asPartOfStep[sql] ?? (changesSchema(sql) && !parameters.length ? sql : undefined)
    if (silent) {
      waiting.push(silent)
      return new StatementResult(null, null, 0, 0)
    }
    await sendWaiting()
    return database.execute(sql, parameters)
  }

  /** `note` is SQL that is run in the same transaction. */
  async function asOneTransaction(work: () => Promise<unknown>, note = ''): Promise<void> {
    inStep = true
    try {
      await work()
      begin()
      waiting.push(note, 'commit')
      await sendWaiting()
    } catch (error) {
      // SQLite may have rolled back by itself, which makes this fail
      await database.runScript('rollback').catch(() => {})
      throw error
    } finally {
      inStep = false
      begun = false
      waiting = []
      readCache.clearAll()
      if (foreignKeysOff) await database.runScript('pragma foreign_keys = on')
      foreignKeysOff = false
    }
  }
  return { database: { ...database, execute }, asOneTransaction }
}
