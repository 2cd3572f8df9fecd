import type { ServerProvider } from '#app/database/schema.ts'

/** A server's address as it was typed, made uniform. */
export function normalizeSourceUrl(url: string): string {
  const address = url.trim().replace(/\/+$/, '')
  return !address || /^https?:\/\//i.test(address) ? address : `https://${address}`
}

/** For what can only be done with servers that the reader added. */
export function asNonCloudProvider(provider: ServerProvider): Exclude<ServerProvider, 'lectern_cloud'> {
  if (provider === 'lectern_cloud') throw new Error('Lectern Cloud is not supported by this action')
  return provider
}

export const toConnectionKindLabel = (kind: string): string =>
  kind === 'local' ? 'Local' : kind === 'relay' ? 'Relay' : 'Remote'
