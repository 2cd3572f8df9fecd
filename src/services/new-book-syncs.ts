import type { ServerProvider } from '#app/database/schema.ts'

/** How each kind of server brings its new books and tells of them. Each source adds itself as it loads. */
export const newBookSyncs: Partial<Record<ServerProvider, (serverUuid: string) => Promise<unknown>>> = {}
