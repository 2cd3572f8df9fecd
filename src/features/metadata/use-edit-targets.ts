import { useEffect, useMemo, useRef, useState } from 'react'
import { logger } from '#app/core/logging/logger.ts'
import { onTableWrite } from '#app/database/connection/read-cache.ts'
import type { EntryBook } from '#app/database/entries/entry-books.ts'
import { useListServersQuery } from '#app/features/sources/server-endpoints.ts'
import { syncErrorMessage } from '#app/lib/errors/error-text.ts'
import { loadProvider } from '#app/services/providers.ts'
import { useAppDispatch } from '#app/store/hooks.ts'
import { type AccessChecks, type EditTarget, editTargets } from './targets.ts'

const warn = (error: unknown) =>
  logger.warn(`[metadata-edit] access check failed: ${syncErrorMessage(error)}`)

/** Empty until the book and the servers are loaded. A row turns editable when its server's check has answered. */
export function useEditTargets(book: EntryBook | null | undefined): EditTarget[] {
  const dispatch = useAppDispatch()
  const { data: servers } = useListServersQuery()
  const [checks, setChecks] = useState<Record<string, AccessChecks>>({})
  const copies = useMemo(() => {
    if (!book || !servers) return null
    const all = book.sources.length ? book.sources : [{ bookUuid: book.uuid, serverUuid: book.serverUuid }]
    return all.flatMap(({ bookUuid, serverUuid }) =>
      servers.filter(({ uuid }) => uuid === serverUuid).map((server) => ({ bookUuid, server })),
    )
  }, [book, servers])

  // The stored rights may have changed since the last sync. Asks once, since the answer changes the server's row
  const asked = useRef(new Set<string>())
  useEffect(() => {
    for (const { server } of copies ?? []) {
      if (server.enabled !== 'true' || asked.current.has(server.uuid)) continue
      asked.current.add(server.uuid)
      loadProvider(server.provider)
        .then((provider) => provider?.metadata?.refreshAccess?.(server, dispatch))
        .catch(warn)
    }
  }, [copies, dispatch])

  useEffect(() => {
    let current = true
    const check = () => {
      for (const { bookUuid, server } of copies ?? [])
        loadProvider(server.provider)
          .then((provider) => provider?.metadata?.checkAccess?.(server, bookUuid, dispatch))
          .then((answer) => current && answer && setChecks((known) => ({ ...known, [bookUuid]: answer })))
          .catch(warn)
    }
    check()
    // The first check asks Plex who owns the server, and the answer arrives later
    const stop = onTableWrite((table) => table === 'plex_resource' && check())
    return () => {
      current = false
      stop()
    }
  }, [copies, dispatch])

  return useMemo(() => {
    if (!book || !copies) return []
    return editTargets(
      book.uuid,
      copies.map((copy) => ({ ...copy, checks: checks[copy.bookUuid] ?? {} })),
    )
  }, [book, copies, checks])
}
