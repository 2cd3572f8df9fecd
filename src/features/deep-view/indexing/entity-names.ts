import { countBy, maxBy } from 'es-toolkit/array'
import type { Locator } from '#app/lib/publication/locator.ts'
import type { EntityKind } from '#app/platform/entity-tagger.ts'

export type { EntityKind }

type IndexedOccurrence = { chapterIndex: number; locator: Locator; surface: string }
export type IndexedEntity = {
  /** As spelt at its first mention. */
  canonical: string
  kind: EntityKind
  count: number
  firstLocator: Locator
  firstChapterIndex: number
  occurrences: IndexedOccurrence[]
}

const stripPossessive = (name: string): string => name.replace(/['’]s$/i, '').replace(/['’]$/, '')
const canonicalForm = (surface: string): string => stripPossessive(surface.replace(/\s+/g, ' ').trim())
/** Mentions with equal keys are one entity. */
export const canonicalKey = (surface: string): string => canonicalForm(surface).toLowerCase()

/** Collects the mentions of names in one book. */
export class EntityAggregator {
  private readonly mentions = new Map<string, { kinds: EntityKind[]; occurrences: IndexedOccurrence[] }>()

  add(
    { surface, kind }: { surface: string; kind: EntityKind },
    chapterIndex: number,
    locator: Locator,
  ): void {
    const key = canonicalKey(surface)
    if (!key) return
    const entry = this.mentions.get(key) ?? { kinds: [], occurrences: [] }
    entry.kinds.push(kind)
    entry.occurrences.push({ chapterIndex, locator, surface })
    this.mentions.set(key, entry)
  }

  /**
   * Returns the entities in the order of their first mention. Each has the kind with which it was tagged most often, or
   * the earliest of several.
   */
  finish(): IndexedEntity[] {
    return refineKinds(
      [...this.mentions.values()].map(({ kinds, occurrences }) => {
        const votes = countBy(kinds, (kind) => kind)
        const first = occurrences[0]!
        return {
          canonical: canonicalForm(first.surface),
          kind: maxBy(kinds, (kind) => votes[kind]) ?? 'person',
          count: occurrences.length,
          firstLocator: first.locator,
          firstChapterIndex: first.chapterIndex,
          occurrences,
        }
      }),
    )
  }
}

/**
 * Turns a single name that was tagged as a place or an organisation into a person if it is part of a person's full
 * name.
 */
function refineKinds<Entity extends { canonical: string; kind: EntityKind }>(
  entities: readonly Entity[],
): Entity[] {
  const partsOfNames = new Set(
    entities
      .filter(({ kind, canonical }) => kind === 'person' && /\s/.test(canonical))
      .flatMap(({ canonical }) => canonical.toLowerCase().split(/\s+/)),
  )
  return entities.map((entity) =>
    entity.kind !== 'person' && partsOfNames.has(entity.canonical.toLowerCase())
      ? { ...entity, kind: 'person' }
      : entity,
  )
}
