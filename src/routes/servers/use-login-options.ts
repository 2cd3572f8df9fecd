import { useCallback, useRef, useState } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import type { ServerProvider } from '#app/database/schema.ts'
import { PROVIDER_FACTS } from '#app/database/servers/provider-facts.ts'
import type { LoginOptions } from '#app/features/sources/source-sign-in.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { loadProvider } from '#app/services/providers.ts'

/**
 * Returns the ways to sign in that the server at `url` offers, after `load` has been called. Undefined for a source
 * that has only one way, and when the server can't be asked.
 */
export function useLoginOptions(provider: ServerProvider, url: string, logPrefix: string) {
  const [loaded, setLoaded] = useState<{ url: string; options?: LoginOptions }>()
  const lastAsked = useRef<{ url: string; answer: Promise<LoginOptions | undefined> }>(null)

  const load = useCallback(
    async (address: string) => {
      if (!address) return undefined
      if (lastAsked.current?.url === address) return lastAsked.current.answer
      const answer = loadProvider(provider)
        .then((source) => source?.signIn?.loginOptions?.(address))
        .then((options) => {
          if (lastAsked.current?.url === address) setLoaded({ url: address, options })
          return options
        })
        .catch((error: unknown) => {
          if (lastAsked.current?.url === address) lastAsked.current = null
          logger.info(
            `${logPrefix} ${PROVIDER_FACTS[provider].name} sign-in options unavailable: ${syncErrorMessage(error)}`,
          )
          return undefined
        })
      lastAsked.current = { url: address, answer }
      return answer
    },
    [provider, logPrefix],
  )

  return { options: loaded?.url === url ? loaded.options : undefined, load }
}
