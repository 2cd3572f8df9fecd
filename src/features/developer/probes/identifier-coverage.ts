import { sql } from 'kysely'
import { db } from '#app/database/handles.ts'

/*
 * Reports how many identifiers the books of each source have, and how many duplicates across sources they could link.
 */

type SourceCoverage = { sourceName: string; provider: string } & Record<
  'total' | 'withIsbn' | 'withAsin' | 'withSize' | 'withDuration' | 'withFilename',
  number
>

const SOURCES = sql<SourceCoverage>`
  select
    case
      when book.server_uuid is null then 'Local Library'
      when server.uuid is null then 'ORPHANED server ' || substr(book.server_uuid, 1, 8)
      else coalesce(server.name, server.base_url, 'Unknown')
    end as source_name,
    case
      when book.server_uuid is not null and server.uuid is null then 'missing server row'
      else coalesce(server.provider, 'local')
    end as provider,
    count(*) as total,
    count(book.isbn13) as with_isbn,
    count(book.asin) as with_asin,
    count(coalesce(ebook.file_size_bytes, audiobook.file_size_bytes)) as with_size,
    count(audiobook.duration_seconds) as with_duration,
    count(coalesce(ebook.source_filename, audiobook.source_filename)) as with_filename
  from book
  left join server on server.uuid = book.server_uuid
  left join ebook on ebook.book_uuid = book.uuid
  left join audiobook on audiobook.book_uuid = book.uuid
  group by book.server_uuid
  order by total desc`

/** The key is null for a book without a title. */
const TITLE_AND_AUTHOR = `nullif(lower(trim(book.title)), '') || char(31) || coalesce((
  select min(lower(creator.name)) from book_to_creator
  join creator on creator.uuid = book_to_creator.creator_uuid
  where book_to_creator.book_uuid = book.uuid and book_to_creator.role = 'aut'), '')`

/** Returns the number of distinct values of an SQL expression that occur in books of more than one source. */
async function countShared(expression: string, format?: 'ebook' | 'audiobook'): Promise<number> {
  const join = format ? `join ${format} on ${format}.book_uuid = book.uuid` : ''
  const { rows } = await sql<{ shared: number }>`
    select count(*) as shared from (
      select ${sql.raw(expression)} as evidence from book ${sql.raw(join)}
      group by evidence
      having evidence != '' and count(distinct coalesce(book.server_uuid, 'local')) > 1)`.execute(db)
  return rows[0]?.shared ?? 0
}

export async function getIdentifierCoverage() {
  const { rows: sources } = await SOURCES.execute(db)
  const [isbn, asin, audioSize, ebookSize, audioFilename, ebookFilename, titleAuthor] = await Promise.all([
    countShared('book.isbn13'),
    countShared('book.asin'),
    countShared('audiobook.file_size_bytes', 'audiobook'),
    countShared('ebook.file_size_bytes', 'ebook'),
    countShared('audiobook.source_filename', 'audiobook'),
    countShared('ebook.source_filename', 'ebook'),
    countShared(TITLE_AND_AUTHOR),
  ])
  return {
    sources,
    crossSourceIsbn: isbn,
    crossSourceAsin: asin,
    crossSourceAudioSize: audioSize,
    crossSourceEbookSize: ebookSize,
    crossSourceFilename: audioFilename + ebookFilename,
    crossSourceTitleAuthor: titleAuthor,
  }
}
type IdentifierCoverage = Awaited<ReturnType<typeof getIdentifierCoverage>>

function sourceLines(source: SourceCoverage): string[] {
  const percent = (count: number) => `${source.total ? Math.round((count / source.total) * 100) : 0}%`
  return [
    `${source.sourceName} (${source.provider}) - ${source.total} books`,
    `  ISBN ${percent(source.withIsbn)} · ASIN ${percent(source.withAsin)}`,
    `  size ${percent(source.withSize)} · duration ${percent(source.withDuration)} · file ${percent(source.withFilename)}`,
  ]
}

export function formatIdentifierCoverage(coverage: IdentifierCoverage): string {
  const { crossSourceIsbn: isbn, crossSourceAsin: asin } = coverage
  const { crossSourceAudioSize: audioSize, crossSourceEbookSize: ebookSize } = coverage
  return [
    ...coverage.sources.flatMap(sourceLines),
    '',
    `Candidate duplicates across sources: ${coverage.crossSourceTitleAuthor}`,
    `Joinable by hard evidence: ${isbn + asin + audioSize + ebookSize}`,
    `  ISBN ${isbn} · ASIN ${asin}`,
    `  audio size ${audioSize} · ebook size ${ebookSize}`,
    `  filename ${coverage.crossSourceFilename}`,
  ].join('\n')
}
