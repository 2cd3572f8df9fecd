/** A map of the items by their keys. Items that share a key are left out, as it doesn't tell them apart. */
export const keyByUnique = <Item>(items: readonly Item[], keyOf: (item: Item) => string): Map<string, Item> =>
  new Map(
    [...Map.groupBy(items, keyOf)].flatMap(([key, [item, ...others]]) =>
      item !== undefined && !others.length ? [[key, item]] : [],
    ),
  )
