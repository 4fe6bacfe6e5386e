/** What lies between the beginning and the end that two lists have in common. `start`: where it begins in both. */
export function findChangedStretch<Item>(before: readonly Item[], now: readonly Item[]): { start: number; removed: Item[]; added: Item[] } {
  const shortest = Math.min(before.length, now.length)
  let [start, tail] = [0, 0]
  while (start < shortest && before[start] === now[start]) start++
  while (start + tail < shortest && before[before.length - 1 - tail] === now[now.length - 1 - tail]) tail++
  return { start, removed: before.slice(start, before.length - tail), added: now.slice(start, now.length - tail) }
}
