import type {
  KyselyPlugin,
  PluginTransformQueryArgs,
  PluginTransformResultArgs,
  QueryId,
  QueryResult,
  RootOperationNode,
} from 'kysely'
import { diagnosticLogging, logger } from '#app/core/logging/logger.ts'
import { noteOwnSlice } from '#app/core/performance/marks.ts'
import type { Row } from './native-database.ts'

/** A conversion of rows that takes this long is named when the app stalls. */
const ROW_TRANSFORM_SLICE_MS = 50

type Timing = { t0: number; table: string; t1?: number }
/** Weak, since a failed statement never comes back for its record. */
const timings = new WeakMap<QueryId, Timing>()

type Named = { kind: string; node?: Named; table?: { identifier: { name: string } } }
/** The table that a query acts on, as code names it; "query" when it names none. */
function rootTable(root: RootOperationNode): string {
  const { from, into, table } = root as { from?: { froms: Named[] }; into?: Named; table?: Named }
  let target = from?.froms[0] ?? into ?? table
  if (target?.kind === 'AliasNode') target = target.node
  return target?.table?.identifier.name ?? 'query'
}

export class QueryTimingStart implements KyselyPlugin {
  transformQuery({ node, queryId }: PluginTransformQueryArgs): RootOperationNode {
    timings.set(queryId, { t0: Date.now(), table: rootTable(node) })
    return node
  }
  async transformResult({ result, queryId }: PluginTransformResultArgs): Promise<QueryResult<Row>> {
    const timing = timings.get(queryId)
    if (timing) timing.t1 = Date.now()
    return result
  }
}

export class QueryTimingEnd implements KyselyPlugin {
  private thresholdMs: number
  constructor(thresholdMs = 150) {
    this.thresholdMs = thresholdMs
  }
  transformQuery = ({ node }: PluginTransformQueryArgs) => node

  async transformResult({ result, queryId }: PluginTransformResultArgs): Promise<QueryResult<Row>> {
    const timing = timings.get(queryId)
    if (!timing) return result
    timings.delete(queryId)
    const now = Date.now()
    const { t0, t1 = now, table } = timing
    if (now - t1 >= ROW_TRANSFORM_SLICE_MS) noteOwnSlice(`db rows ${table}`, t1, now)
    if (now - t0 >= this.thresholdMs && diagnosticLogging()) {
      const columns = Object.keys(result.rows[0] ?? {}).slice(0, 5)
      logger.info(
        `[perf] db total=${now - t0}ms sql=${t1 - t0}ms transform=${now - t1}ms rows=${result.rows.length} cols=${columns.join(',')}`,
      )
    }
    return result
  }
}
