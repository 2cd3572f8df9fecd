/** Returns the items by their keys. Items with the same key are left out, because it is ambiguous. */
export const keyByUnique = <Item>(items: readonly Item[], keyOf: (item: Item) => string): Map<string, Item> =>
  new Map(
    [...Map.groupBy(items, keyOf)].flatMap(([key, [item, ...others]]) =>
      item !== undefined && !others.length ? [[key, item]] : [],
    ),
  )
