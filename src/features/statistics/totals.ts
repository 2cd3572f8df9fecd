export const total = (values: readonly number[]): number => values.reduce((sum, value) => sum + value, 0)

type Timed = { seconds: number }
export const secondsOf = (sessions: readonly Timed[]): number => total(sessions.map(({ seconds }) => seconds))

/** Sums up the seconds of sessions by a key, such as the day or the book. */
export function secondsBy<Session extends Timed, Key>(
  sessions: readonly Session[],
  keyOf: (session: Session) => Key,
): Map<Key, number> {
  const totals = new Map<Key, number>()
  for (const session of sessions) {
    const key = keyOf(session)
    totals.set(key, (totals.get(key) ?? 0) + session.seconds)
  }
  return totals
}

/** Returns the item with the largest amount, or the first of several. Returns null when all are 0. */
export function most<Item>(items: Iterable<Item>, amountOf: (item: Item) => number): Item | null {
  let found: Item | null = null
  let amount = 0
  for (const item of items) {
    const own = amountOf(item)
    if (own > amount) [found, amount] = [item, own]
  }
  return found
}
