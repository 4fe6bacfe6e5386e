import { isDeepStrictEqual } from 'node:util'
import { isRecord } from '../../../src/lib/is-record'

export type Values = Readonly<Record<string, unknown>>

/** One step from a value to another. Each counts on those before it. */
export type Step = {
  path: (string | number)[]
  /** Left out: what stands there goes. */
  value?: unknown
  /** The value comes in at this place instead of replacing what is there. */
  isNew?: boolean
}

/** As few and as small steps as possible: what they leave alone keeps its comments and its form. */
export function stepsBetween(before: unknown, after: unknown, path: Step['path'] = []): Step[] {
  if (isDeepStrictEqual(before, after)) return []
  if (isRecord(before) && isRecord(after)) return stepsBetweenRecords(before, after, path)
  if (Array.isArray(before) && Array.isArray(after)) return stepsBetweenLists(before, after, path)
  return [{ path, value: after }]
}

function stepsBetweenRecords(before: Values, after: Values, path: Step['path']): Step[] {
  return [...new Set([...Object.keys(before), ...Object.keys(after)])].flatMap((key) => {
    const place = [...path, key]
    const isHeld = Object.hasOwn(before, key)
    // Every object answers to names like "constructor".
    const value = Object.hasOwn(after, key) ? after[key] : undefined
    if (value === undefined) return isHeld ? [{ path: place }] : []
    return isHeld ? stepsBetween(before[key], value, place) : [{ path: place, value, isNew: true }]
  })
}

/** What both begin and end with stays; only what lies between changes. */
function stepsBetweenLists(before: unknown[], after: unknown[], path: Step['path']): Step[] {
  const shorter = Math.min(before.length, after.length)
  let start = 0
  while (start < shorter && isDeepStrictEqual(before[start], after[start])) start += 1
  let end = 0
  while (end < shorter - start && isDeepStrictEqual(before.at(-1 - end), after.at(-1 - end))) end += 1

  const old = before.slice(start, before.length - end)
  const changed = after.slice(start, after.length - end)
  const both = Math.min(old.length, changed.length)
  return [
    ...changed.slice(0, both).flatMap((value, index) => stepsBetween(old[index], value, [...path, start + index])),
    ...old.slice(both).map(() => ({ path: [...path, start + both] })),
    ...changed.slice(both).map((value, index) => ({ path: [...path, start + both + index], value, isNew: true })),
  ]
}

/** The same values with another one at `path`; undefined takes away what is there. Parts on the way that are missing are made. */
export function withValue(values: Values, path: readonly string[], value: unknown): Values {
  const [key, ...rest] = path
  if (key === undefined) return values
  const held = values[key]
  return { ...values, [key]: rest.length === 0 ? value : withValue(isRecord(held) ? held : {}, rest, value) }
}

/** The record at `path`; empty when there is none. */
export function recordAt(values: Values, ...path: string[]): Values {
  return path.reduce<Values>((held, key) => {
    const next = Object.hasOwn(held, key) ? held[key] : undefined
    return isRecord(next) ? next : {}
  }, values)
}
