import { maxBy } from 'es-toolkit/array'
import { sumBy } from 'es-toolkit/math'
import type { EntrySource } from '#app/database/entries/entry-books.ts'
import { parsePreferred } from '#app/database/servers/preferred-formats.ts'
import { canProvide } from '#app/features/library/downloaded-formats.ts'
import { sourceDisplayName } from '#app/features/library/source-names.ts'

export const UPLOAD_FORMATS = ['ebook', 'audiobook'] as const
export type UploadFormat = (typeof UPLOAD_FORMATS)[number]

type PlannedUpload = {
  format: UploadFormat
  /** The local copy from which to upload. */
  holderUuid: string
  sourceName: string
  onDevice: boolean
  sizeBytes: number | null
}
export type AcceptedPlan = {
  ok: true
  /** Null when the entry has no copy on the server yet. */
  targetServerBookUuid: string | null
  uploads: PlannedUpload[]
  alreadyOnServer: UploadFormat[]
  downloadBytes: number
  uploadBytes: number
}
export type ReadaloudCreatePlan = AcceptedPlan | { ok: false; reason: string }

const isOnDevice = (copy: EntrySource, format: UploadFormat) =>
  copy[`${format}DownloadStatus`] === 'DOWNLOADED'

const formatsOf = (copy: EntrySource | undefined) =>
  UPLOAD_FORMATS.filter((format) => copy?.[`${format}DownloadStatus`])

/** Downloaded copies come first, then the user's choice of copy, then the server's. */
const rank = (copy: EntrySource, format: UploadFormat) =>
  Number(isOnDevice(copy, format)) * 4 +
  Number(parsePreferred(copy.preferredFormats).has(format)) * 2 +
  Number(parsePreferred(copy.serverPreferredFormats).has(format))

/** Returns which formats the server lacks, and which of the entry's copies provides each. */
export function planReadaloudCreate(
  sources: readonly EntrySource[],
  serverUuid: string,
): ReadaloudCreatePlan {
  // After a merge, the server has both the merged book and the earlier one
  const target = maxBy(
    sources.filter((copy) => copy.serverUuid === serverUuid),
    (copy) => formatsOf(copy).length,
  )
  const alreadyOnServer = formatsOf(target)
  const uploads: PlannedUpload[] = []
  for (const format of UPLOAD_FORMATS) {
    if (alreadyOnServer.includes(format)) continue
    const candidates = sources.filter((copy) => copy.serverUuid !== serverUuid && canProvide(copy, format))
    const holder = maxBy(candidates, (copy) => rank(copy, format))
    if (!holder) return { ok: false, reason: `No copy of the ${format} to upload.` }
    uploads.push({
      format,
      holderUuid: holder.bookUuid,
      sourceName: sourceDisplayName(holder),
      onDevice: isOnDevice(holder, format),
      sizeBytes: holder[`${format}SizeBytes`],
    })
  }
  return {
    ok: true,
    targetServerBookUuid: target?.serverBookUuid ?? null,
    uploads,
    alreadyOnServer,
    downloadBytes: sumBy(uploads, ({ onDevice, sizeBytes }) => (onDevice ? 0 : (sizeBytes ?? 0))),
    uploadBytes: sumBy(uploads, ({ sizeBytes }) => sizeBytes ?? 0),
  }
}
