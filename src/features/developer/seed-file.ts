import { isRecord } from '#app/lib/json/is-record.ts'

export const DEV_SEED_FILE_NAME = 'dev-seed.json'

/** Returns undefined for a missing entry, and for one whose `keyField` is still empty, as in the template. */
function readMember(file: Record<string, unknown>, path: string, keyField: string) {
  const member = file[path]
  if (member === undefined) return undefined
  if (!isRecord(member)) throw new Error(`${path} must be an object`)
  if (member[keyField] === undefined || member[keyField] === '') return undefined
  const text = (field: string, value: unknown) => {
    if (typeof value !== 'string') throw new Error(`${path}.${field} must be a string`)
    return value.trim()
  }
  return {
    optional: (field: string) => (field in member ? text(field, member[field]) : ''),
    required(field: string) {
      const value = text(field, member[field])
      if (!value) throw new Error(`${path}.${field} is empty`)
      return value
    },
  }
}

function readPlex(file: Record<string, unknown>) {
  const member = readMember(file, 'plex', 'accessToken')
  return (
    member && {
      machineIdentifier: member.required('machineIdentifier'),
      sectionKey: member.required('sectionKey'),
      accessToken: member.required('accessToken'),
      baseUrl: member.required('baseUrl'),
      serverName: member.optional('serverName') || 'Plex',
      sectionTitle: member.optional('sectionTitle') || 'Audiobooks',
    }
  )
}

function readCatalog(file: Record<string, unknown>, path: string, defaultName: string) {
  const member = readMember(file, path, 'opdsUrl')
  if (!member) return undefined
  const catalog = {
    opdsUrl: member.required('opdsUrl'),
    name: member.optional('name') || defaultName,
    username: member.optional('username'),
    password: member.optional('password'),
  }
  if (!/^https?:\/\//.test(catalog.opdsUrl))
    throw new Error(`${path}.opdsUrl must start with http:// or https://`)
  return catalog
}

export type DevSeedFile = {
  plex?: ReturnType<typeof readPlex>
  kavita?: ReturnType<typeof readCatalog>
  jellyfin?: ReturnType<typeof readCatalog>
}

/** Throws an error for the first mistake. No message quotes the file, which contains secrets. */
export function parseDevSeedFile(text: string): DevSeedFile {
  let file: unknown
  try {
    file = JSON.parse(text)
  } catch {
    throw new Error("the seed file isn't valid JSON")
  }
  if (!isRecord(file)) throw new Error('the seed file must be an object')
  return {
    plex: readPlex(file),
    kavita: readCatalog(file, 'kavita', 'Kavita'),
    jellyfin: readCatalog(file, 'jellyfin', 'Jellyfin'),
  }
}
