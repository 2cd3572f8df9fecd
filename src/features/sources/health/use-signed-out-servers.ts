import { useMemo } from 'react'
import { useAppSelector } from '#app/store/hooks.ts'
import { useListServerHealthQuery } from './connection-endpoints.ts'

/** Returns the uuids of the servers whose sign-in was refused, by a sync or by a health check. */
export function useSignedOutServers(): string[] {
  const refused = useAppSelector(({ library }) => library.serversNeedingReauth)
  const { data: health } = useListServerHealthQuery()
  return useMemo(() => {
    const found = health?.filter(({ status }) => status === 'auth_failed') ?? []
    return [...new Set([...refused, ...found.map(({ serverUuid }) => serverUuid)])]
  }, [refused, health])
}
