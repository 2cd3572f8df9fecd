import {
  currentScreen,
  hasPerfSink,
  type PerfSpan,
  queueSpan,
  reporterScoped,
  withPerfSink,
} from './reporter.ts'

export type ImportStage = { stage: string; ms: number; ok: boolean; bytes?: number }

export function noteImportStage({ stage, ms, ok, bytes }: ImportStage): void {
  withPerfSink((sink) =>
    sink.breadcrumb({
      category: 'import',
      level: ok ? 'info' : 'warning',
      message: `import ${stage} ${ok ? 'done' : 'failed'} in ${ms} ms`,
      data: { stage, ms, ok: Number(ok), ...(bytes !== undefined && { bytes }) },
    }),
  )
}

export type BookImportReport = Omit<PerfSpan, 'name' | 'op'> & { outcome: 'ok' | 'failed' }

export function reportBookImport({ outcome, attributes, ...timing }: BookImportReport): void {
  queueSpan(
    {
      name: 'book.import',
      op: 'file.import',
      ...timing,
      attributes: { ...attributes, outcome, screen: currentScreen() },
    },
    1,
  )
}

export type LibraryContext = {
  libraryScale: string
  downloaded: string
  sourceType: string
  serverCount: string
  serversByKind: Record<string, string>
}

const libraryValue = /^[a-z0-9<+:,-]{1,80}$/
const published = reporterScoped(() => ({ key: '' }))

/** Publishes the context when it changed. One value that isn't a coarse label withholds all of it. */
export function reportLibraryContext(context: LibraryContext): void {
  if (!hasPerfSink()) return
  const { libraryScale, downloaded, sourceType, serverCount } = context
  const kinds = Object.entries(context.serversByKind).map(([kind, count]) => `${kind}:${count}`)
  const fields = {
    libraryScale,
    downloaded,
    sourceType,
    serverCount,
    serversByKind: kinds.join(',') || 'none',
  }
  const values = Object.values(fields)
  const key = values.join('|')
  if (key === published().key || !values.every((value) => libraryValue.test(value))) return
  published().key = key
  withPerfSink((sink) => {
    const tags = { libraryScale, downloadedScale: downloaded, sourceType, serverCount }
    for (const [name, value] of Object.entries(tags)) sink.setTag(name, value)
    sink.setContext('perf_library', fields)
  })
}
