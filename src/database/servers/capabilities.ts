import { decodeJsonObject } from '#app/database/json-columns.ts'
import type { ServerCapabilities } from '#app/database/schema.ts'

export const ALL_CAPABILITIES: Readonly<ServerCapabilities> = {
  offlineLocalRead: true,
  offlineLocalListen: true,
  cloudDownload: true,
  cloudUpload: true,
  cloudStream: true,
  cloudSync: true,
  export: true,
}

const isServerCapabilities = (record: Record<string, unknown> | null): record is ServerCapabilities =>
  record !== null && Object.keys(ALL_CAPABILITIES).every((name) => typeof record[name] === 'boolean')

/** Takes the record or its JSON text. Returns null unless all seven flags are there. */
function parseServerCapabilities(value: unknown): ServerCapabilities | null {
  const record = decodeJsonObject(value)
  return isServerCapabilities(record) ? record : null
}

/** A server without valid capabilities may do everything, whether it is managed or not. */
export const getServerCapabilitiesOrDefault = (capabilities: unknown): ServerCapabilities =>
  parseServerCapabilities(capabilities) ?? ALL_CAPABILITIES

/** Offline use and export don't count: they need no service. */
export function grantsCloudFeature(capabilities: unknown): boolean {
  const { cloudDownload, cloudUpload, cloudStream, cloudSync } = getServerCapabilitiesOrDefault(capabilities)
  return cloudDownload || cloudUpload || cloudStream || cloudSync
}
