/** `{ yaml: 'yaml yml' }` becomes a map from each word to the key it stands under. */
export function invertWordLists<Key extends string>(lists: Record<Key, string>): ReadonlyMap<string, Key> {
  const rows = Object.entries(lists) as [Key, string][]
  return new Map(rows.flatMap(([key, words]) => words.split(' ').map((word) => [word, key] as const)))
}
