/*
 * Turns a BookOrbit server's untyped answers into typed users, sessions, libraries, books and
 * login options. Required fields go through the shared validators, while optional ones become null
 * or a default, so callers work with a fixed shape. Several exported types are derived from what
 * the parsers return, so changing a parser also changes the type its callers see. The user and
 * library parsers are reused for stored access snapshots, where a failure ends as null instead of
 * reaching the caller.
 */
import { isRecord } from '#app/lib/json/is-record.ts'
import { listOf, textOrNull } from '#app/lib/json/loose-json.ts'
import {
  array,
  fail,
  id,
  isAbsent,
  isMeasure,
  isOneOf,
  optionalString,
  record,
  records,
  string,
  strings,
  trimmedOrNull,
} from './validators.ts'

/*
 * Parses the server's records. The order of the properties must not change: access snapshots and change stamps are
 * compared as JSON text.
 */

export type BookOrbitUser = ReturnType<typeof parseUser>
/**
 * Just the literal `true` makes a superuser, so a missing flag or a text such as "true" gives no
 * extra rights.
 */
export function parseUser(value: unknown) {
  const user = record(value)
  return {
    id: id(user.id),
    username: string(user.username),
    isSuperuser: user.isSuperuser === true,
    permissions: strings(user.permissions),
  }
}

/**
 * Checks that the time can be parsed but returns the server's own text. A text such as "soon"
 * parses to NaN and is refused.
 */
function expiry(value: unknown): string {
  const time = string(value)
  return Number.isNaN(Date.parse(time)) ? fail('BookOrbit returned an invalid session expiry.') : time
}

export type BookOrbitSession = ReturnType<typeof parseSession>
/**
 * The address and the user id come from the caller, and the rest is read from the answer.
 */
export function parseSession(value: unknown, baseUrl: string, userId: number) {
  const session = record(value)
  const accessToken = string(session.accessToken)
  const refreshToken = string(session.refreshToken)
  // One empty token of the two is enough to refuse the whole answer.
  if (!accessToken || !refreshToken) fail('BookOrbit returned an empty session.')
  return {
    baseUrl,
    userId,
    accessToken,
    refreshToken,
    accessTokenExpiresAt: expiry(session.accessTokenExpiresAt),
    refreshTokenExpiresAt: expiry(session.refreshTokenExpiresAt),
    sessionId: id(session.sessionId),
  }
}

const ACCESS_LEVELS = ['viewer', 'editor', 'owner'] as const
export type BookOrbitLibrary = {
  id: number
  name: string
  accessLevel: (typeof ACCESS_LEVELS)[number] | null
}
/**
 * One library with an unlisted level, such as "admin", fails the whole list. A library without a
 * level is accepted.
 */
export const parseLibraries = (value: unknown): BookOrbitLibrary[] =>
  records(value).map((library) => {
    // Merges undefined and null, so the check below has a single value for "no level given".
    const accessLevel = library.accessLevel ?? null
    if (accessLevel !== null && !isOneOf(ACCESS_LEVELS, accessLevel))
      fail('BookOrbit returned an unsupported library access level.')
    return { id: id(library.id), name: string(library.name), accessLevel }
  })

/**
 * Keeps "not given" apart from "wrong": an absent value becomes null, but a present one that isn't
 * a measure is refused.
 */
function optionalMeasure(value: unknown): number | null {
  if (isAbsent(value)) return null
  return isMeasure(value) ? value : fail('BookOrbit returned an invalid file size or duration.')
}

export type BookOrbitFile = ReturnType<typeof parseFile>
/**
 * `mediaOverlay` has three outcomes: null when the server says nothing about it, otherwise an
 * object whose `available` is true or false.
 */
function parseFile(value: unknown) {
  const file = record(value)
  return {
    id: id(file.id),
    format: optionalString(file.format),
    role: string(file.role),
    sizeBytes: optionalMeasure(file.sizeBytes),
    filename: optionalString(file.filename),
    durationSeconds: optionalMeasure(file.durationSeconds),
    mediaOverlay: isAbsent(file.mediaOverlay)
      ? null
      : { available: record(file.mediaOverlay).available === true },
  }
}

/**
 * Accepts plain texts and objects with a name, also mixed: `['A', { name: 'B' }]` gives `['A',
 * 'B']`.
 */
const names = (value: unknown) => array(value).map((entry) => textOrNull(entry) ?? string(record(entry).name))
/**
 * Numbers stay numbers and texts stay texts, so code that sorts or compares positions must handle
 * both kinds.
 */
const indexOrNull = (value: unknown) => (typeof value === 'number' ? value : textOrNull(value))

/**
 * A missing position is allowed and becomes null. One that is present but that `indexOrNull` can't
 * read is refused, so it doesn't pass for a missing one.
 */
function parseMembership({ seriesName, seriesIndex }: Record<string, unknown>) {
  if (!isAbsent(seriesIndex) && indexOrNull(seriesIndex) === null) fail('Invalid BookOrbit series position.')
  return { seriesName: string(seriesName), seriesIndex: indexOrNull(seriesIndex) }
}

export type BookOrbitBook = ReturnType<typeof parseBook>
/** Items of a catalogue page may lack their library: `libraryId` is the one that was requested. */
export function parseBook(value: unknown, libraryId?: number) {
  // The item's own library wins over the requested one. Narrators fall back to the audio metadata,
  // then to an empty list. `seriesMemberships` and `isMissing` are spread in conditionally, so
  // their keys are absent, not null or false, when they don't apply, and the JSON text then
  // doesn't contain them.
  const book = record(value)
  const audio = record(book.audioMetadata ?? {})
  return {
    id: id(book.id),
    libraryId: id(book.libraryId ?? libraryId),
    title: optionalString(book.title),
    subtitle: optionalString(book.subtitle),
    description: optionalString(book.description),
    authors: names(book.authors),
    narrators: names(book.narrators ?? audio.narrators ?? []),
    files: array(book.files).map(parseFile),
    language: optionalString(book.language),
    publishedDate: optionalString(book.publishedDate),
    publishedYear: typeof book.publishedYear === 'number' ? book.publishedYear : null,
    publisher: optionalString(book.publisher),
    ...(!isAbsent(book.seriesMemberships) && {
      seriesMemberships: records(book.seriesMemberships).map(parseMembership),
    }),
    seriesName: optionalString(book.seriesName),
    seriesIndex: indexOrNull(book.seriesIndex),
    isbn13: optionalString(book.isbn13),
    tags: strings(book.tags ?? []),
    genres: strings(book.genres ?? []),
    addedAt: string(book.addedAt),
    updatedAt: optionalString(book.updatedAt),
    coverVersion: string(book.coverVersion ?? ''),
    hasCover: book.hasCover === true || !isAbsent(book.coverSource) || listOf(book.coverMedia).length > 0,
    lockedFields: strings(book.lockedFields ?? []),
    // Its files have left the server's folders
    ...(book.status === 'missing' && { isMissing: true }),
  }
}

export type BookOrbitAccess = ReturnType<typeof parseAccess>
/**
 * Fails on a bad user, library or version. `storedAccess` relies on that to turn the whole
 * snapshot into null and not return half of it.
 */
function parseAccess(value: unknown) {
  const access = record(value)
  return {
    user: parseUser(access.user),
    libraries: parseLibraries(access.libraries),
    version: string(access.version),
    instanceId: optionalString(access.instanceId),
  }
}

/** Reads a server row's `userPermissions`. Returns null, which allows nothing, when it is missing or unreadable. */
export function storedAccess(snapshot: unknown): BookOrbitAccess | null {
  try {
    // The snapshot may be JSON text or an already parsed value. Malformed JSON throws here and
    // ends in the same null as a wrong shape.
    return parseAccess(typeof snapshot === 'string' ? JSON.parse(snapshot) : snapshot)
  } catch {
    return null
  }
}

export type BookOrbitSsoProvider = { slug: string; name: string; clientId: string; scopes: string }
export type BookOrbitLoginOptions = { passwordLoginEnabled: boolean; providers: BookOrbitSsoProvider[] }
/**
 * Reads providers leniently: an unusable one is dropped, so it can't block the login with a
 * password or another provider.
 */
export function parseLoginOptions(value: unknown): BookOrbitLoginOptions {
  const options = record(value)
  const providers = listOf(options.oidcProviders)
    .filter(isRecord)
    .flatMap((provider) => {
      // A provider needs a slug and a client id, and a missing `enabled` counts as enabled. With
      // slug "home" and no display name or scopes, the name is "home" and the default scopes
      // apply.
      const slug = textOrNull(provider.slug)
      const clientId = textOrNull(provider.clientId)
      if (provider.enabled === false || !slug || !clientId) return []
      const name = trimmedOrNull(provider.displayName) ?? slug
      return { slug, name, clientId, scopes: trimmedOrNull(provider.scopes) ?? 'openid profile email' }
    })
  return { passwordLoginEnabled: options.passwordLoginEnabled === true, providers }
}
