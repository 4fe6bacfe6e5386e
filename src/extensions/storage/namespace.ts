/*
 * Computes reads and changes of one namespace without touching the database. A record holds its
 * values as JSON with a byte count; readNamespace verifies and unpacks it into a Map, on which
 * lookUp and changeNamespace work. A change also moves the sum of all namespaces by the difference
 * in size, so the caller must write the returned record and total together.
 */
import { extensionLimits, type StorageAnswer, type StorageRequest } from '../../contract/extensions'
import { ExtensionHostError } from '../frames/frame-messages'

/**
 * A Map, so that a key such as __proto__ is plain data.
 */
type Values = Map<string, unknown>

/** All that one extension keeps on this device, as it lies in the browser's database. */
export type Namespace = {
  key: string
  /** A list of pairs. */
  json: string
  /**
   * The UTF-8 length of json; a mismatch makes readNamespace refuse the record.
   */
  bytes: number
  /**
   * Milliseconds from Date.now; clearDeviceStorage spares a record changed at or after its asOf.
   */
  changedAt: number
}

/**
 * In bytes, for the sum over all servers and extensions.
 */
const mostOnDevice = 20 * 1024 * 1024

export function readNamespace(key: string, record: Namespace | undefined): Values {
  if (!record) return new Map()
  // The record repeats its key, so one stored under a different key is noticed.
  if (record.key !== key) throw failed('Device storage identity is corrupt.')
  if (sizeOf(record.json) !== record.bytes) throw failed('Device storage byte count is corrupt.')
  const pairs = JSON.parse(record.json) as [string, unknown][]
  const values = new Map(pairs)
  // A Map keeps one entry for equal keys, so a smaller size reveals a duplicate.
  if (values.size !== pairs.length) throw failed('Device storage contains duplicate keys.')
  return values
}

export function lookUp(values: Values, request: Extract<StorageRequest, { op: 'get' | 'keys' }>): StorageAnswer {
  if (request.op === 'keys') return { storage: true, op: 'keys', keys: [...values.keys()].sort() }
  // Tells a stored null from a missing key; for a missing one the answer has no value property at
  // all.
  const isThere = values.has(request.key)
  return { storage: true, op: 'get', found: isThere, ...(isThere && { value: values.get(request.key) as StorageAnswer['value'] }) }
}

/** What the namespace and the sum of all namespaces become. Null: nothing is left of it. */
export function changeNamespace(
  key: string,
  record: Namespace | undefined,
  total: number,
  request: Extract<StorageRequest, { op: 'set' | 'delete' }>,
): { record: Namespace | null; total: number } {
  const values = readNamespace(key, record)
  if (request.op === 'delete') values.delete(request.key)
  else {
    // Measured as JSON, so quotes and escapes count towards the limit.
    if (sizeOf(JSON.stringify(request.value)) > extensionLimits.storedValue) throw failed('Device storage value exceeds 64 KiB.')
    values.set(request.key, request.value)
  }
  // A namespace without values counts zero bytes and ends as a null record, which the caller
  // deletes.
  const json = values.size > 0 ? JSON.stringify([...values]) : ''
  const [before, bytes] = [record?.bytes ?? 0, sizeOf(json)]
  if (values.size > extensionLimits.storedKeys || bytes > extensionLimits.storage) throw failed('Device storage namespace is full.')
  // The total includes this record's old size, so it can't be smaller than that.
  if (!Number.isInteger(total) || total < before || total > mostOnDevice) throw failed('Device storage byte count is corrupt.')
  // With a total of 118, 18 bytes before and 30 now, the new total is 130.
  const newTotal = total - before + bytes
  if (newTotal > mostOnDevice) throw failed('Device storage is full.')
  return { record: json ? { key, json, bytes, changedAt: Date.now() } : null, total: newTotal }
}

/** Counted anew: what a damaged record says of itself would spoil the sum for all others. */
export function sumOf(records: readonly Namespace[]): number {
  return records.reduce((sum, { json }) => sum + sizeOf(json), 0)
}

export function failed(sentence: string): ExtensionHostError {
  return new ExtensionHostError('HOST_REJECTED', sentence)
}

/**
 * Counts UTF-8 bytes: ü gives 2, where its string length is 1.
 */
function sizeOf(text: string): number {
  return new TextEncoder().encode(text).length
}
