/** Whether two records hold the same. Keys without a value count as missing. */
export function isSameContent(one: unknown, other: unknown): boolean {
  if (Object.is(one, other)) return true
  if (typeof one !== 'object' || typeof other !== 'object' || one === null || other === null) return false
  if (Array.isArray(one) || Array.isArray(other)) return Array.isArray(one) && Array.isArray(other) && isSameList(one, other)
  const fields = one as Record<string, unknown>
  const otherFields = other as Record<string, unknown>
  for (const key in fields) if (!isSameContent(fields[key], otherFields[key])) return false
  for (const key in otherFields) if (otherFields[key] !== undefined && fields[key] === undefined) return false
  return true
}

function isSameList(one: readonly unknown[], other: readonly unknown[]): boolean {
  return one.length === other.length && one.every((entry, index) => isSameContent(entry, other[index]))
}

/** The held record when the new one says the same: views and caches compare by identity. */
export function keepIfSame<Value>(held: Value | undefined, next: Value): Value {
  return held !== undefined && isSameContent(held, next) ? held : next
}

/** A copy without the keys; the map itself when it has none of them. */
export function withoutKeys<Value>(map: Record<string, Value>, keys: Iterable<string>): Record<string, Value> {
  const present = [...keys].filter((key) => key in map)
  if (present.length === 0) return map
  const copy = { ...map }
  for (const key of present) delete copy[key]
  return copy
}
