import type { Join } from '../shell/window-storage'

type Pair = [key: string, value: unknown]

/**
 * For tables that are stored as lists of pairs, the newest last: a window brings in the entries that it changed or
 * removed, and leaves those of other windows as they are.
 */
export const joinPairs: Join = (stored, known, own) => {
  const before = new Map(readPairs(known).map(([key, value]) => [key, JSON.stringify(value)]))
  const after = readPairs(own)
  const changed = after.filter(([key, value]) => before.get(key) !== JSON.stringify(value))
  const dropped = new Set(before.keys())
  for (const [key] of after) dropped.delete(key)
  for (const [key] of changed) dropped.add(key)
  return [...readPairs(stored).filter(([key]) => !dropped.has(key)), ...changed]
}

function readPairs(value: unknown): Pair[] {
  if (!Array.isArray(value)) return []
  return value.filter((pair): pair is Pair => Array.isArray(pair) && typeof pair[0] === 'string')
}
