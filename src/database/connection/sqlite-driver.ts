import {
  CompiledQuery,
  type DatabaseConnection,
  type Dialect,
  type Driver,
  type Kysely,
  markAsAbortedTransactionErrorOrThrow,
  type QueryResult,
  SqliteAdapter,
  SqliteIntrospector,
  SqliteQueryCompiler,
} from 'kysely'
import { diagnosticLogging, logger } from '#app/core/logging/logger.ts'
import { IS_ANDROID } from '#app/platform/system.ts'
import type { NativeDatabase, Statement, StatementResult } from './native-database.ts'
import { isSelect, readCache } from './read-cache.ts'
import { recordSqlCensus } from './sql-census.ts'
import { shortened } from './sql-text.ts'
import { endsTransaction } from './sqlite-errors.ts'

export const BEGIN_TRANSACTION_SQL = 'begin immediate'
/**
 * Sent on a connection before its transaction, as SQLite ignores the option within one. Other writes keep their checks.
 */
export const WITHOUT_FOREIGN_KEYS_SQL = 'pragma foreign_keys = off -- in the next transaction'
/**
 * Sent in a transaction: from then on, its writes are sent together with the next query or the commit. They return
 * nothing, and if one fails, that statement fails.
 */
export const BATCH_WRITES_SQL = 'select 1 -- and batch the writes'
const slowStatementMs = 150
const longHoldMs = 200

export type SqliteDialectConfig = {
  database: NativeDatabase
  /** Settles when statements may run: until then no option of the shared connection may change either. */
  waitForReady?: () => Promise<void>
  /** A second connection to the same file, for reads that needn't wait for a write. */
  openReadDatabase?: () => NativeDatabase
}

export class SqliteDialect implements Dialect {
  private config: SqliteDialectConfig
  constructor(config: SqliteDialectConfig) {
    this.config = config
  }
  createDriver = () => new SqliteDriver(this.config)
  createQueryCompiler = () => new SqliteQueryCompiler()
  createAdapter = () => new ManyConnectionsAdapter()
  createIntrospector = (db: Kysely<never>) => new SqliteIntrospector(db)
}
/** The query builder's own adapter allows one query at a time, reads included. The driver has a finer lock. */
class ManyConnectionsAdapter extends SqliteAdapter {
  override get supportsMultipleConnections() {
    return true
  }
}

/** A lock that is granted in the order of the requests. */
class ConnectionMutex {
  private last = Promise.resolve()
  private releases: (() => void)[] = []

  lock(): Promise<void> {
    const before = this.last
    this.last = new Promise((resolve) => this.releases.push(resolve))
    return before
  }
  unlock(): void {
    this.releases.shift()?.()
  }
}

/** One connection to the file, with its options set. */
class SqliteConnection {
  private database: NativeDatabase
  private readOnly: boolean
  private held: Statement[] = []
  /** Resolves once the connection's options are set. Statements that are sent earlier wait for that. */
  readonly ready: Promise<unknown>

  constructor(database: NativeDatabase, { readOnly = false } = {}) {
    this.database = database
    this.readOnly = readOnly
    const options = ['mmap_size = 67108864', 'busy_timeout = 5000']
    if (!readOnly) options.push('foreign_keys = ON', 'journal_mode = WAL')
    if (IS_ANDROID) options.push('temp_store = MEMORY')
    this.ready = database.runScript(options.map((option) => `PRAGMA ${option};`).join(' '))
  }

  async executeQuery(query: CompiledQuery, waitMs = 0, useCache = true): Promise<StatementResult> {
    const { parameters } = query
    const sql = strict(query)
    if (isSelect(sql))
      return this.readOnly || useCache
        ? readCache.read(sql, parameters, () => this.run(sql, parameters, waitMs))
        : this.run(sql, parameters, waitMs)
    readCache.noteStatement(sql)
    const result = await this.run(sql, parameters, waitMs)
    readCache.noteWriteDone(sql, result.rowsAffected)
    return result
  }

  /** Keeps the write, to send it with the next statement. */
  hold({ sql, parameters }: CompiledQuery): void {
    readCache.noteStatement(sql)
    this.held.push([sql, parameters])
  }
  dropHeld(): void {
    this.held = []
  }

  private async run(sql: string, parameters: readonly unknown[], waitMs: number): Promise<StatementResult> {
    const start = Date.now()
    const before = this.held
    this.held = []
    const result = await this.database.execute(sql, parameters, before.length ? before : undefined)
    for (const [write] of before) readCache.noteWriteDone(write)
    const ms = Date.now() - start
    recordSqlCensus(sql, ms)
    if (waitMs + ms >= slowStatementMs && diagnosticLogging())
      logger.info(
        `[perf] sql wait=${waitMs}ms exec=${ms}ms rows=${result.values.length} ${shortened(sql, 70)}`,
      )
    return result
  }
}

/**
 * Makes new tables strict, so that each column holds its type only. The query builder's own tables stay as they are.
 */
const strict = ({ query, sql }: CompiledQuery): string =>
  query.kind === 'CreateTableNode' && !sql.includes('kysely_migration') && !sql.includes('STRICT')
    ? `${sql} STRICT`
    : sql

/** The connection for one unit of work: a statement, or a whole transaction. */
class RoutingConnection implements DatabaseConnection {
  inTransaction = false
  withoutForeignKeys = false
  private batchesWrites = false
  private driver: SqliteDriver
  constructor(driver: SqliteDriver) {
    this.driver = driver
  }
  async executeQuery<R>(query: CompiledQuery): Promise<QueryResult<R>> {
    if (query.sql === WITHOUT_FOREIGN_KEYS_SQL) {
      this.withoutForeignKeys = true
      return { rows: [] }
    }
    if (query.sql === BATCH_WRITES_SQL) {
      this.batchesWrites = this.inTransaction
      return { rows: [] }
    }
    if (this.batchesWrites && !isSelect(query.sql)) {
      this.driver.holdWrite(query)
      return { rows: [] }
    }
    const result: Promise<QueryResult<unknown>> = this.inTransaction
      ? this.driver.executeInTransaction(query)
      : this.driver.execute(query)
    return result as Promise<QueryResult<R>>
  }
  streamQuery(): never {
    throw new Error('This driver does not support iterating prepared statements')
  }
}

/** Writes and transactions share one connection. Plain reads use another one while nothing is being written. */
class SqliteDriver implements Driver {
  private config: SqliteDialectConfig
  private writeLock = new ConnectionMutex()
  /** Statements and transactions that wait for the lock or hold it. */
  private writesPending = 0
  private heldSince = 0
  private heldBy = ''
  private connection!: SqliteConnection
  private readDatabase?: NativeDatabase
  private readConnection?: SqliteConnection

  constructor(config: SqliteDialectConfig) {
    this.config = { ...config }
  }

  async init(): Promise<void> {
    await this.config.waitForReady?.()
    this.connection = new SqliteConnection(this.config.database)
    // The file of a new library exists only now
    const database = this.config.openReadDatabase?.()
    const connection = database && new SqliteConnection(database, { readOnly: true })
    // Both set their options at the same time
    const [written, read] = await Promise.allSettled([this.connection.ready, connection?.ready])
    if (written.status === 'rejected') throw written.reason
    if (read.status === 'rejected') return logger.warn('[db] read connection unavailable', read.reason)
    this.readDatabase = database
    this.readConnection = connection
  }
  acquireConnection = async () => new RoutingConnection(this)

  async execute(query: CompiledQuery): Promise<StatementResult> {
    if (this.readConnection && this.writesPending === 0 && isPlainRead(query))
      return this.readConnection.executeQuery(query)
    const waited = await this.lockWrite(shortened(query.sql, 60))
    try {
      return await this.connection.executeQuery(query, waited)
    } finally {
      this.unlockWrite()
    }
  }
  /** Runs within the transaction, which has the lock. Its results aren't cached, as its writes may be rolled back. */
  async executeInTransaction(query: CompiledQuery): Promise<StatementResult> {
    try {
      return await this.connection.executeQuery(query, 0, false)
    } catch (error) {
      // SQLite has rolled back then, and whatever follows would be written on its own
      if (endsTransaction(error)) markAsAbortedTransactionErrorOrThrow(error)
      throw error
    }
  }

  holdWrite = (query: CompiledQuery): void => this.connection.hold(query)

  async beginTransaction(connection: RoutingConnection): Promise<void> {
    await this.lockWrite('transaction ')
    connection.inTransaction = true
    try {
      if (connection.withoutForeignKeys) await this.command('pragma foreign_keys = off')
      await this.command(BEGIN_TRANSACTION_SQL)
    } catch (error) {
      await this.endTransaction(connection)
      logger.warn('[db] begin immediate failed', error)
      throw error
    }
  }
  async commitTransaction(connection: RoutingConnection): Promise<void> {
    try {
      await this.command('commit')
    } catch (error) {
      // A failed commit leaves the transaction open
      await this.abandon(connection)
      throw error
    }
    await this.endTransaction(connection)
  }
  async rollbackTransaction(connection: RoutingConnection): Promise<void> {
    // After a failed begin or commit there is nothing left to roll back
    if (!connection.inTransaction) return
    try {
      await this.rollBack()
    } finally {
      await this.endTransaction(connection)
    }
  }
  async releaseConnection(connection: RoutingConnection): Promise<void> {
    if (connection.inTransaction) await this.abandon(connection)
  }
  async destroy(): Promise<void> {
    await this.config.database.close()
    await this.readDatabase?.close()
  }

  async lockWrite(label: string): Promise<number> {
    this.writesPending++
    const asked = Date.now()
    await this.writeLock.lock()
    this.heldSince = Date.now()
    this.heldBy = label
    return this.heldSince - asked
  }
  unlockWrite(): void {
    const held = Date.now() - this.heldSince
    if (held >= longHoldMs && diagnosticLogging())
      logger.info(`[perf] write lock held ${held}ms by ${this.heldBy} (${this.writesPending - 1} waiting)`)
    this.writesPending--
    this.writeLock.unlock()
  }

  private command = (sql: string) => this.connection.executeQuery(CompiledQuery.raw(sql))
  private rollBack() {
    this.connection.dropHeld()
    return this.command('rollback')
  }
  private async endTransaction(connection: RoutingConnection): Promise<void> {
    connection.inTransaction = false
    try {
      if (connection.withoutForeignKeys) await this.command('pragma foreign_keys = on')
    } finally {
      connection.withoutForeignKeys = false
      this.unlockWrite()
    }
  }
  private async abandon(connection: RoutingConnection): Promise<void> {
    // SQLite may have rolled back by itself, which makes this fail
    await this.rollBack().catch(() => {})
    await this.endTransaction(connection)
  }
}

/** Only what was built as a select: hand-written text can hide a write. */
const isPlainRead = ({ query }: CompiledQuery): boolean => query.kind === 'SelectQueryNode'
