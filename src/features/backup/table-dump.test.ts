import { beforeAll, expect, test } from 'vitest'
import { openLibrary } from '../../../test/library.ts'
import { BACKUP_TABLES, type BackupTable } from './archive-format.ts'
import { backupColumnsOf } from './table-dump.ts'

beforeAll(openLibrary)

/** The columns that a restore in earlier versions of the app accepts. */
const knownColumns: Record<BackupTable, string> = {
  server:
    'uuid name baseUrl username createdAt updatedAt lastListBooksResponse provider managed capabilities enabled plexToken plexSectionId plexMachineIdentifier plexConnections plexLastSyncedAt lastSyncedAt plexServerName plexLibraryTitle pinnedConnectionUri color userPermissions userPermissionsCheckedAt preferredFormats',
  serverConnection:
    'uuid serverUuid url healthCheckUrl enabled priority isActive lastStatus lastLatencyMs lastHttpStatus lastCheckedAt lastError createdAt updatedAt label kind identityVerified consecutiveFailures consecutiveSuccesses',
  serverLibrary: 'uuid serverUuid key label enabled createdAt updatedAt',
  status: 'uuid name isDefault createdAt updatedAt',
  tag: 'uuid name serverUuid createdAt updatedAt',
  creator: 'uuid fileAs name serverUuid createdAt updatedAt imageUrl bio',
  series: 'uuid name serverUuid createdAt updatedAt',
  list: 'uuid name slug sortOrder createdAt updatedAt autoDownload icon color manualOrder showOnHome autoGenerateNarration shortName autoDelete autoRemoveCompleted',
  preferences: 'uuid name value createdAt updatedAt',
  bookPreferences: 'uuid bookUuid name value createdAt updatedAt',
  autoDeleteSchedule: 'bookUuid dueAt createdAt',
  notificationSubscription: 'uuid scope ref label createdAt format',
  readingAccount:
    'uuid provider providerUserId username displayName avatarUrl scopes state options linkedAt updatedAt',
  book: 'uuid id alignedAt alignedByStorytellerVersion alignedWith description language publicationDate rating subtitle suffix title serverUuid ebookCoverUrl audiobookCoverUrl createdAt updatedAt serverBookUuid opdsEntryId patreonPostId serverUpdatedAt storageDir removedFromServerAt removedFromServerName isbn13 asin ebookCoverLocalPath audiobookCoverLocalPath localContentKey',
  ebook:
    'uuid downloadStatus downloadProgress downloadQueuePosition bookUuid manifest positions createdAt updatedAt downloadFailedAttempts sourceUrl downloadLastError fileSizeBytes sourceFilename downloadOrigin downloadedAt downloadedBytes',
  audiobook:
    'uuid manifest downloadStatus downloadProgress downloadQueuePosition bookUuid createdAt updatedAt downloadFailedAttempts sourceUrl chaptersSyncedAt downloadLastError fileSizeBytes sourceFilename durationSeconds downloadOrigin downloadedAt downloadedBytes',
  readaloud:
    'uuid downloadStatus downloadProgress downloadQueuePosition bookUuid status audioManifest epubManifest positions createdAt updatedAt clips downloadFailedAttempts generated downloadLastError fileSizeBytes sourceFilename durationSeconds swapRequestedAt downloadOrigin downloadedAt downloadedBytes',
  bookToCreator: 'uuid bookUuid creatorUuid role createdAt updatedAt',
  bookToSeries: 'uuid bookUuid seriesUuid featured position createdAt updatedAt',
  bookToTag: 'uuid bookUuid tagUuid createdAt updatedAt',
  bookMetadataOverride: 'bookUuid fields base createdAt updatedAt',
  bookGroup: 'uuid primaryBookUuid pinnedPrimaryBookUuid createdAt updatedAt',
  bookLink: 'uuid groupUuid bookUuid bookKey origin reason confidence createdAt preferredFormats',
  bookLinkVeto: 'uuid bookKeyA bookKeyB reason createdAt',
  bookToStatus: 'uuid statusUuid bookUuid dirty createdAt updatedAt serverStatusUuid',
  bookToList: 'uuid listUuid bookUuid createdAt updatedAt position',
  position: 'uuid locator timestamp bookUuid createdAt updatedAt settledLocator settledAt startedAt unsent',
  bookmark: 'uuid bookUuid locator createdAt updatedAt',
  highlight: 'uuid bookUuid color locator createdAt updatedAt',
  readingSession: 'uuid bookUuid format startedAt endedAt seconds avgSpeed createdAt updatedAt sleepSeconds',
  bookProviderLink:
    'bookKey provider providerBookId providerEditionId providerUserBookId matchedBy title confirmedAt createdAt updatedAt providerUserBookOrigin',
  universe: 'uuid name createdAt updatedAt',
  universeSeries: 'seriesKey universeUuid position createdAt',
  podcastEpisode:
    'bookUuid episodeId guid title description publishedAt season episodeNumber episodeType durationSeconds sizeBytes mimeType audioUrl localFilename chapters sortIndex addedAt positionSeconds finishedAt lastPlayedAt downloadStatus downloadOrigin',
  royalRoadFiction:
    'fictionId title chapters openedChapterIds readThroughAt notifiedThroughAt notify checkedAt checkError addedAt bookUuid author coverUrl tocLoadedAt',
}

test('backups have only columns that earlier versions accept: name a new one in NEW_COLUMNS', async () => {
  const written = BACKUP_TABLES.map(async (table) => [table, (await backupColumnsOf(table)).join(' ')])
  expect(Object.fromEntries(await Promise.all(written))).toEqual(knownColumns)
})
