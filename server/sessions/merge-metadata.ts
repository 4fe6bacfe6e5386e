import { isRecord } from '../../src/lib/is-record'
import { HttpFailure } from '../http/failure'

export type Metadata = Record<string, unknown>

/** Objects merge key by key, everything else replaces. Null removes a key, and an object that becomes empty goes too. */
export function mergeMetadata(stored: Metadata, patch: Metadata): Metadata {
  const merged = { ...stored }
  for (const [key, change] of Object.entries(patch)) {
    const value = isRecord(change) ? mergeMetadata(objectOrEmpty(stored[key]), change) : change
    if (value == null || (isRecord(value) && Object.keys(value).length === 0)) delete merged[key]
    else merged[key] = value
  }
  return merged
}

/** These keys would reach the prototype of whatever object they are written to, here or in a window. */
const forbiddenKeys = new Set(['__proto__', 'constructor', 'prototype'])

export function refuseForbiddenKeys(value: unknown): void {
  if (typeof value !== 'object' || value === null) return
  for (const [key, inner] of Object.entries(value)) {
    if (forbiddenKeys.has(key)) throw new HttpFailure(400, `"${key}" can't be a key of a session's metadata.`)
    refuseForbiddenKeys(inner)
  }
}

function objectOrEmpty(value: unknown): Metadata {
  return isRecord(value) ? value : {}
}
