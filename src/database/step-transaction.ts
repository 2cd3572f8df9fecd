import { type NativeDatabase, StatementResult } from './native-database.ts'
import { readCache } from './read-cache.ts'
import { BEGIN_TRANSACTION_SQL } from './sqlite-driver.ts'

const asPartOfStep: Record<string, string> = {
  [BEGIN_TRANSACTION_SQL]: 'savepoint part',
  commit: 'release part',
  rollback: 'rollback to part; release part',
}
const switchesForeignKeysOff = /^\s*pragma\s+foreign_keys\s*=\s*(?:off|0)/i

/**
 * Makes a migration step one transaction, whatever it does inside: its own transactions become savepoints.
 * It begins with the first statement that isn't a pragma, since SQLite ignores `foreign_keys` within a transaction.
 */
export function stepwise(database: NativeDatabase) {
  let inStep = false
  let begun = false
  let foreignKeysOff = false

  async function execute(sql: string, parameters?: readonly unknown[]): Promise<StatementResult> {
    if (!inStep || /^\s*pragma\b/i.test(sql)) {
      if (switchesForeignKeysOff.test(sql)) {
        if (begun) throw new Error('A migration must switch foreign keys off before it does anything else')
        foreignKeysOff = true
      }
      return database.execute(sql, parameters)
    }
    if (!begun) {
      await database.execute(BEGIN_TRANSACTION_SQL)
      begun = true
    }
    const part = asPartOfStep[sql]
    if (part === undefined) return database.execute(sql, parameters)
    await database.runScript(part)
    return new StatementResult(null, null, 0, 0)
  }

  /** `note` is SQL that is written along with the work. */
  async function asOneTransaction(work: () => Promise<unknown>, note = ''): Promise<void> {
    inStep = true
    try {
      await work()
      await database.runScript(`${begun ? '' : `${BEGIN_TRANSACTION_SQL};`} ${note}; commit`)
    } catch (error) {
      // SQLite may have rolled back by itself, which makes this fail
      await database.runScript('rollback').catch(() => {})
      throw error
    } finally {
      inStep = false
      begun = false
      readCache.clearAll()
      if (foreignKeysOff) await database.runScript('pragma foreign_keys = on')
      foreignKeysOff = false
    }
  }
  return { database: { ...database, execute }, asOneTransaction }
}
