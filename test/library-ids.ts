const kinds = ['book', 'server', 'creator', 'series', 'tag', 'group', 'other'] as const
/** Returns the uuid of the nth book, server and so on, counted from 0. */
export const uuidOf = (kind: (typeof kinds)[number], number: number) =>
  `00000000-000${kinds.indexOf(kind)}-4000-8000-${String(number).padStart(12, '0')}`
