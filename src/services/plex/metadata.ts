import { deferUntilSettled } from '#app/core/idle.ts'
import type { Server } from '#app/database/servers/servers.ts'
import { coverBytes } from '#app/features/metadata/covers.ts'
import {
  changeTest,
  checkedDate,
  DEFAULT_LABELS,
  FULL_DATE,
  makeDraft,
  type MetadataDraft,
  type MetadataEditAdapter,
  namedSeries,
  requireTitle,
  splitNames,
  joinNames,
} from '#app/features/metadata/draft.ts'
import { type AccessChecks, metadataEditAccess } from '#app/features/metadata/targets.ts'
import { runningSyncEnded } from '#app/features/sources/syncs-in-progress.ts'
import { namesOf, recordOf, stringOf } from '#app/lib/json/loose-json.ts'
import type { MetadataSource } from '#app/services/providers.ts'
import { plexSyncRequested } from '#app/store/actions.ts'
import type { AppDispatch } from '#app/store/types.ts'
import { findPlexClient, type PlexClient } from './account/client.ts'
import { PLEX_METADATA_TYPES } from './account/protocol.ts'
import { getPlexResource } from './account/resources.ts'
import { plexResourcesRefreshRequested } from './account/slice.ts'
import { plexAlbumAsin } from './albums.ts'
import { requestAlbum } from './book-import.ts'

// Plex has no fields for books: genres are used for tags, styles for narrators, and moods with a prefix for series.

type Parameter = [name: string, value: string]
const PLEX_SERIES_PREFIX = 'Series: '
const WRITTEN = [
  'title',
  'narrators',
  'series',
  'description',
  'publicationDate',
  'tags',
  'publisher',
] as const

export function draftFromPlexAlbum(answer: unknown): MetadataDraft {
  const album = recordOf(answer)
  const tags = (...keys: string[]) => namesOf(keys.map((key) => album[key]).find(Array.isArray), 'tag')
  return makeDraft({
    title: stringOf(album.title),
    authors: joinNames([stringOf(album.parentTitle)]),
    narrators: joinNames(tags('Style', 'styles')),
    series: tags('Mood', 'moods')
      .filter((mood) => mood.startsWith(PLEX_SERIES_PREFIX))
      .map((mood) => ({ name: mood.slice(PLEX_SERIES_PREFIX.length).trim(), position: null })),
    description: stringOf(album.summary),
    publicationDate:
      stringOf(album.originallyAvailableAt).slice(0, 10) ||
      (typeof album.year === 'number' ? String(album.year) : ''),
    tags: joinNames(tags('Genre', 'genres')),
    publisher: stringOf(album.studio),
    identifiers: { audible: plexAlbumAsin({ guid: stringOf(album.guid) }) ?? '' },
  })
}

/** Returns the changes, none if nothing that Plex can store has changed. Throws an `InvalidDraftError`. */
export function buildPlexUpdate(original: MetadataDraft, draft: MetadataDraft): Parameter[] {
  const changed = changeTest(original, draft)
  const parameters: Parameter[] = []
  const setValue = (field: string, value: string) =>
    parameters.push([`${field}.value`, value], [`${field}.locked`, '1'])
  function setTags(field: string, tagsOf: (from: MetadataDraft) => string[]) {
    const tags = tagsOf(draft)
    for (const [index, tag] of tags.entries()) parameters.push([`${field}[${index}].tag.tag`, tag])
    for (const old of tagsOf(original)) if (!tags.includes(old)) parameters.push([`${field}[].tag.tag-`, old])
    parameters.push([`${field}.locked`, '1'])
  }
  if (changed('title')) setValue('title', requireTitle(draft.title))
  if (changed('description')) setValue('summary', draft.description.trim())
  if (changed('publicationDate'))
    setValue(
      'originallyAvailableAt',
      checkedDate(draft.publicationDate, FULL_DATE, 'Released must be a date like 2024-05-17.') ?? '',
    )
  if (changed('publisher')) setValue('studio', draft.publisher.trim())
  if (changed('tags')) setTags('genre', ({ tags }) => splitNames(tags))
  if (changed('narrators')) setTags('style', ({ narrators }) => splitNames(narrators))
  if (changed('series'))
    setTags('mood', ({ series }) => namedSeries(series).map(({ name }) => PLEX_SERIES_PREFIX + name))
  return parameters.length ? [['type', String(PLEX_METADATA_TYPES.ALBUM)], ...parameters] : []
}

function plexAdapter(
  serverUuid: string,
  client: PlexClient,
  album: { bookUuid: string; ratingKey: string },
): MetadataEditAdapter {
  const { ratingKey } = album
  const requestSync = (dispatch: AppDispatch) =>
    void runningSyncEnded(serverUuid).then(() => dispatch(plexSyncRequested({ serverUuid })))
  return {
    ...DEFAULT_LABELS,
    providerName: 'Plex',
    supports: new Set([...WRITTEN, 'authors', 'audible']),
    writes: new Set(WRITTEN),
    lacksPositions: true,
    identifiersNote:
      "Plex doesn't store identifiers. The Audible ASIN comes from Plex's match, and is only used to fill from Audnexus.",
    tagsLabel: 'Genres',
    dateLabel: 'Released',
    dateShape: FULL_DATE,
    load: async () => ({
      original: draftFromPlexAlbum(await requestAlbum(client, album)),
      fileIdentifiers: [],
      hasAudio: true,
      coverFormats: ['audiobook'],
    }),
    async save(original, draft, dispatch) {
      const parameters = buildPlexUpdate(original, draft)
      if (!parameters.length) return 'nothing'
      await client.editMetadata(ratingKey, parameters)
      requestSync(dispatch)
      return 'saved'
    },
    async saveCover({ audiobook: cover }, dispatch) {
      if (!cover) return
      const bytes = new Uint8Array(await coverBytes(cover))
      await client.uploadPoster(ratingKey, { bytes, mimeType: cover.mimeType })
      requestSync(dispatch)
    },
  }
}

async function ownershipOf(server: Server): Promise<AccessChecks> {
  const resource = await getPlexResource(server.plexMachineIdentifier)
  return { plexOwned: resource && resource.owned === 'true' }
}
const askedServers = new Set<string>()

export const plexMetadata: MetadataSource = {
  checkAccess(server, _bookUuid, dispatch) {
    if (!askedServers.has(server.uuid)) {
      askedServers.add(server.uuid)
      deferUntilSettled(() => dispatch(plexResourcesRefreshRequested({ serverUuid: server.uuid })))
    }
    return ownershipOf(server)
  },
  async adapter(server, book) {
    if (!book.serverBookUuid) return { error: 'This book has no Plex id.' }
    const client = await findPlexClient(server)
    if (!client) return { error: 'Sign in to Plex again to edit.' }
    if (!metadataEditAccess(server, await ownershipOf(server)).canEdit)
      return { error: "Only the Plex server's owner can edit its library." }
    return plexAdapter(server.uuid, client, { bookUuid: book.uuid, ratingKey: book.serverBookUuid })
  },
}
