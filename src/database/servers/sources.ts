import { withoutTrailingSlashes } from '#app/lib/trailing-slashes.ts'

/** The hosted service is one server, which has the same uuid in every library. */
export const LECTERN_CLOUD_SERVER_UUID = 'lectern-cloud-00-0000-0000-000000000001'

/** A server's address as it was typed, made uniform. */
export function normalizeSourceUrl(url: string): string {
  const address = withoutTrailingSlashes(url.trim())
  return !address || /^https?:\/\//i.test(address) ? address : `https://${address}`
}

export const toConnectionKindLabel = (kind: string): string =>
  kind === 'local' ? 'Local' : kind === 'relay' ? 'Relay' : 'Remote'

export const isLecternCloudServer = (server: { uuid: string; provider?: string | null }): boolean =>
  server.provider === 'lectern_cloud' || server.uuid === LECTERN_CLOUD_SERVER_UUID
