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
