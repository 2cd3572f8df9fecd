import { useCallback } from 'react'
import type { ServerProvider } from '#app/database/schema.ts'
import { hydratesAudioManifest } from '#app/database/servers/provider-facts.ts'
import { useHydrateAudioManifestMutation } from './source-endpoints.ts'

/** Fetches the tracks and chapters of a server's audiobook. `hydrate` returns false for a source that has none. */
export function useHydrateAudioManifest() {
  const [start, { isLoading }] = useHydrateAudioManifestMutation()
  const hydrate = useCallback(
    (bookUuid: string, provider: ServerProvider | null | undefined): boolean => {
      if (!provider || !hydratesAudioManifest(provider)) return false
      void start({ bookUuid, provider })
      return true
    },
    [start],
  )
  return { hydrate, isLoading }
}
