/** The items by their keys, without those that share one: nobody could tell which of them is meant. */
export const keyByUnique = <Item>(items: readonly Item[], keyOf: (item: Item) => string): Map<string, Item> =>
  new Map(
    [...Map.groupBy(items, keyOf)].flatMap(([key, [item, ...others]]) =>
      item !== undefined && !others.length ? [[key, item]] : [],
    ),
  )
