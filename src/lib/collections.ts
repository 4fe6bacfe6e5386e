/** One item for each id: the last one, in the place where the id came up first. */
export function dedupeById<Item extends { id: string }>(items: readonly Item[]): Item[] {
  return [...new Map(items.map((item) => [item.id, item])).values()]
}

/** A new set with the member taken out, or put in where it was missing. */
export function toggleSetMember<Member>(set: ReadonlySet<Member>, member: Member): Set<Member> {
  const changed = new Set(set)
  if (!changed.delete(member)) changed.add(member)
  return changed
}

/** The very same items in the same order. */
export function hasSameItems<Item>(one: readonly Item[], other: readonly Item[]): boolean {
  return one === other || (one.length === other.length && one.every((item, index) => item === other[index]))
}

/** The items by their keys, each list in the order given. */
export function groupBy<Item, Key>(items: Iterable<Item>, keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>()
  for (const item of items) {
    const key = keyOf(item)
    const group = groups.get(key)
    if (group) group.push(item)
    else groups.set(key, [item])
  }
  return groups
}
