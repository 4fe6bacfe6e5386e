import { hasSameItems } from '../../lib/collections'
import { isSameContent } from '../../sync/same-content'

/** For two records of one kind. Lists count by their items, the fields `byContent` by what they hold, all else by identity. */
export function hasSameFields<Fields extends object>(held: Fields, next: Fields, byContent: readonly string[] = []): boolean {
  for (const field in next) {
    const one = held[field]
    const other = next[field]
    if (one === other || (Array.isArray(one) && Array.isArray(other) && hasSameItems(one, other))) continue
    if (!byContent.includes(field) || !isSameContent(one, other)) return false
  }
  return true
}
