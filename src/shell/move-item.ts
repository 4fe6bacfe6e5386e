/** Takes an item out and puts it at the index that the other had before. The same list when there is nothing to move. */
export function moveItem<Item>(list: Item[], from: number, to: number): Item[] {
  if (from < 0 || to < 0 || from === to) return list
  return list.toSpliced(from, 1).toSpliced(to, 0, list[from]!)
}
