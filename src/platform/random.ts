/** A new random version-4 UUID: every row key, job id and highlight id is one. */
export const randomUUID = (): string => crypto.randomUUID()
