import { uniqBy } from 'es-toolkit/array'
import { pick } from 'es-toolkit/object'
import { createTimeSlicer, type TimeSlicer, whenSettled } from '#app/core/idle.ts'
import { diagnosticLogging, logger } from '#app/core/logging/logger.ts'
import { withDecodedTitle } from '#app/database/books/book-query.ts'
import { onTableWrite } from '#app/database/connection/read-cache.ts'
import { keepLatest } from '#app/lib/collections/keep-latest.ts'
import {
  blockingKeys,
  CrossFormatIndex,
  entryOf,
  inAnyCopies,
  indexCandidates,
  openApartTest,
  pairsIn,
} from './candidate-index.ts'
import {
  findMatchCandidateUuids,
  findShown,
  getAllMatchCandidates,
  getMatchCandidatesByUuids,
  type MatchCandidate,
} from './candidates.ts'
import { BOOK_LINK_MATCHER_VERSION, readLinkInputStamp } from './input-stamp.ts'
import { evaluatePair, type ScoredVerdict } from './pair-matcher.ts'

/* Proposes links for the user to decide on. Nothing here links books. */

const summarize = (candidate: MatchCandidate) => ({
  ...pick(withDecodedTitle(candidate), ['uuid', 'bookKey', 'title', 'serverName', 'provider', 'serverColor']),
  hasEbook: !!candidate.ebook,
  hasAudiobook: !!candidate.audiobook,
  hasReadaloud: candidate.readaloud,
})
export type CandidateSummary = ReturnType<typeof summarize>
export type LinkProposal = { candidate: CandidateSummary; verdict: ScoredVerdict }
export type LinkSuggestion = { a: CandidateSummary; b: CandidateSummary; verdict: ScoredVerdict }

const bestFirst = <Found extends { verdict: ScoredVerdict }>(found: readonly Found[]) =>
  found.toSorted(
    ({ verdict: a }, { verdict: b }) =>
      Number(b.kind === 'link') - Number(a.kind === 'link') || b.confidence - a.confidence,
  )

async function computeLinkProposals(
  bookUuid: string,
  slicer: TimeSlicer,
): Promise<{ proposals: LinkProposal[]; rows: number }> {
  const [book] = await getMatchCandidatesByUuids([bookUuid], slicer)
  if (!book) return { proposals: [], rows: 0 }
  const others = await getMatchCandidatesByUuids(await slicer.wait(findMatchCandidateUuids(book)), slicer)
  const areApart = inAnyCopies([book, ...others], await slicer.wait(openApartTest()))
  const index = new CrossFormatIndex()
  for (const candidate of [book, ...others]) index.addForDoubt(candidate)

  const keys = blockingKeys(book)
  const found: { other: MatchCandidate; verdict: ScoredVerdict }[] = []
  for (const other of others) {
    await slicer.breathe()
    if (entryOf(other) === entryOf(book) || !blockingKeys(other).some((key) => keys.includes(key))) continue
    const verdict = evaluatePair(book, other, {
      vetoed: areApart(book, other),
      doubtful: index.isDoubtful(book) || index.isDoubtful(other),
    })
    if (verdict.kind !== 'reject') found.push({ other, verdict })
  }
  const shown = await slicer.wait(findShown(found.map(({ other }) => other.uuid)))
  // A group is proposed once, by its best copy
  const best = uniqBy(
    bestFirst(found).filter(({ other }) => shown.has(other.uuid)),
    ({ other }) => entryOf(other),
  )
  return {
    proposals: best.map(({ other, verdict }) => ({ candidate: summarize(other), verdict })),
    rows: others.length,
  }
}

const cachedBooks = 24
const cache = new Map<string, { key: string; proposals: LinkProposal[] }>()
let auxGeneration: number | undefined

/**
 * Changes when series or a source's name or colour change, or what is switched on of it: proposals depend on these, but the
 * stamp's triggers don't watch them.
 */
function linkAuxGeneration(): number {
  if (auxGeneration === undefined)
    onTableWrite((table, statement) => {
      const changesServer =
        table === 'server' && /^\s*(insert|replace|delete)|"(name|color|provider|enabled)"/i.test(statement)
      if (changesServer || ['series', 'book_to_series', 'server_library'].includes(table))
        auxGeneration = linkAuxGeneration() + 1
    })
  return (auxGeneration ??= 0)
}

async function proposalsKey(): Promise<string | null> {
  const stamp = await readLinkInputStamp()
  return stamp && `${stamp.version}:${BOOK_LINK_MATCHER_VERSION}:${linkAuxGeneration()}`
}

/** Returns the other entries that may be the same book, best first. */
export async function getLinkProposals(bookUuid: string): Promise<LinkProposal[]> {
  const key = await proposalsKey()
  const cached = cache.get(bookUuid)
  if (cached?.key === key) return cached.proposals
  await whenSettled()
  const startedAt = Date.now()
  const slicer = createTimeSlicer(undefined, undefined, 'book-links proposals')
  try {
    const { proposals, rows } = await computeLinkProposals(bookUuid, slicer)
    // Not cached if the inputs changed during the computation
    if (key && key === (await slicer.wait(proposalsKey())))
      keepLatest(cache, bookUuid, { key, proposals }, cachedBooks)
    if (diagnosticLogging())
      logger.info(`[book-links] proposals computed: rows=${rows} ${Date.now() - startedAt}ms`)
    return proposals
  } finally {
    slicer.finish()
  }
}

/** Returns pairs from the whole library, best first. No book is in two of them. */
export async function listAllLinkSuggestions(): Promise<LinkSuggestion[]> {
  const slicer = createTimeSlicer(undefined, undefined, 'book-links suggestions')
  const found: LinkSuggestion[] = []
  try {
    const indexed = await indexCandidates(await getAllMatchCandidates(slicer), slicer)
    const areApart = inAnyCopies(indexed.candidates, await slicer.wait(openApartTest()))
    for (const [a, b] of pairsIn(indexed)) {
      await slicer.breathe()
      if (entryOf(a) === entryOf(b)) continue
      const verdict = evaluatePair(a, b, { vetoed: areApart(a, b), ...indexed.index.contextOf(a, b) })
      if (verdict.kind !== 'reject') found.push({ a: summarize(a), b: summarize(b), verdict })
    }
  } finally {
    slicer.finish()
  }
  const shown = await findShown(found.flatMap(({ a, b }) => [a.uuid, b.uuid]))
  const taken = new Set<string>()
  return bestFirst(found).filter(
    ({ a, b }) =>
      [a, b].every(({ uuid }) => shown.has(uuid) && !taken.has(uuid)) && taken.add(a.uuid).add(b.uuid),
  )
}
