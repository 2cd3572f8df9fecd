/** Adds an entry to a cache as the latest one, and removes the oldest beyond the limit. Returns the value. */
export function keepLatest<Key, Value>(cache: Map<Key, Value>, key: Key, value: Value, limit: number): Value {
  cache.delete(key)
  cache.set(key, value)
  if (cache.size > limit) cache.delete(cache.keys().next().value!)
  return value
}
