import { updateEach, type Handle } from '#app/database/migrations/statements.ts'

type Server = { uuid: string; provider: string; name: string | null }

const defaultNames: Record<string, string> = {
  storyteller_manual: 'Storyteller',
  opds_manual: 'OPDS',
  audiobookshelf_manual: 'Audiobookshelf',
  patreon_manual: 'Patreon',
}

/** Returns names for servers without one, different from those of other servers of the same kind. */
function namesForUnnamed(servers: Server[]) {
  const isNamed = ({ name }: Server) => !!name?.trim()
  const key = (provider: string, name: string) => `${provider} ${name.trim().toLowerCase()}`
  const taken = new Set(servers.filter(isNamed).map(({ provider, name }) => key(provider, name!)))
  return servers.flatMap((server) => {
    const { uuid, provider } = server
    const usual = defaultNames[provider]
    if (!usual || isNamed(server)) return []
    let value = usual
    for (let number = 2; taken.has(key(provider, value)); number++) value = `${usual} ${number}`
    taken.add(key(provider, value))
    return { uuid, value }
  })
}

export async function defaultServerNamesUp(db: Handle) {
  const servers: Server[] = await db
    .selectFrom('server')
    .select(['uuid', 'provider', 'name'])
    .orderBy('created_at')
    .orderBy('uuid')
    .execute()
  await updateEach(db, 'server', 'name', namesForUnnamed(servers))
}
export const defaultServerNamesDown = async () => {}
