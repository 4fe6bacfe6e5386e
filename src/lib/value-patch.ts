/*
 * Writes the difference between two records as a patch, and lays such a patch over a record. Both
 * go down into nested records.
 */
import { isRecord } from './is-record'

type Values = Readonly<Record<string, unknown>>

/**
 * Own keys only: `constructor` would otherwise give what the object inherits.
 */
const valueOf = (values: Values, key: string) => (Object.hasOwn(values, key) ? values[key] : undefined)

/** What makes `after` of `before` when it is laid over it: only what differs. Null takes away. */
export function patchBetween(before: Values, after: Values): Values {
  const keys = new Set([...Object.keys(before), ...Object.keys(after)])
  const changes = [...keys].flatMap((key): [string, unknown][] => {
    const [old, next] = [valueOf(before, key), valueOf(after, key)]
    if (JSON.stringify(old) === JSON.stringify(next)) return []
    // From `{a: 1, b: {c: 2, d: 3}}` to `{b: {c: 2, d: 4}}` this gives `{a: null, b: {d: 4}}`.
    return [[key, isRecord(old) && isRecord(next) ? patchBetween(old, next) : (next ?? null)]]
  })
  return Object.fromEntries(changes)
}

export function layOver(present: Values, patch: Values): Values {
  const values = new Map(Object.entries(present))
  for (const [key, value] of Object.entries(patch)) {
    const held = values.get(key)
    // Laid over an empty record, a nested patch loses its nulls instead of storing them.
    if (value === null || value === undefined) values.delete(key)
    else values.set(key, isRecord(value) ? layOver(isRecord(held) ? held : {}, value) : value)
  }
  return Object.fromEntries(values)
}
