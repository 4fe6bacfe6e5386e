/*
 * Checks the byte accounting of device storage by feeding the record and total of one change into
 * the next. The cases cover a sum that grows and shrinks, a record with a false byte count, and
 * the limits for a value, a namespace and the whole device.
 */
import { expect, test } from 'vitest'
import { changeNamespace, lookUp, type Namespace, readNamespace, sumOf } from './namespace'

const set = (record: Namespace | undefined, total: number, key: string, value: string) =>
  changeNamespace('a', record, total, { op: 'set', key, value })

test('counts in bytes what it keeps, and nothing of what is gone', () => {
  const first = set(undefined, 100, 'word', 'hüte')
  // The JSON has 17 characters, but ü takes two bytes in UTF-8, so 18 bytes join the 100.
  expect(first.total).toBe(100 + '[["word","hüte"]]'.length + 1)
  const second = set(first.record!, first.total, '__proto__', 'x')
  // The Map holds __proto__ like an ordinary key, and the underscore sorts before the letters.
  expect(lookUp(readNamespace('a', second.record!), { op: 'keys' }).keys).toEqual(['__proto__', 'word'])
  const third = changeNamespace('a', second.record!, second.total, { op: 'delete', key: '__proto__' })
  // Deleting the last key gives back exactly the 100 bytes that belong to others.
  expect(changeNamespace('a', third.record!, third.total, { op: 'delete', key: 'word' })).toEqual({ record: null, total: 100 })
})

test('a damaged record spoils the sum for nobody else', () => {
  const own = set(undefined, 0, 'a', 'x')
  const damaged = { ...own.record!, key: 'b', bytes: 1e9 }
  expect(() => readNamespace('b', damaged)).toThrow('corrupt')
  // sumOf measures the JSON and ignores the claimed 1e9. Both records have the same JSON, and y is
  // as long as x, hence twice the total.
  expect(set(own.record!, sumOf([own.record!, damaged]), 'a', 'y').total).toBe(2 * own.total)
})

test('takes a value of exactly 64 KiB, and refuses what is larger, full or damaged', () => {
  // 32767 letters of two bytes and two quotes make 65536 bytes, exactly 64 KiB.
  const longest = 'ü'.repeat(32 * 1024 - 1)
  const { record, total } = set(undefined, 0, 'a', longest)
  expect(() => set(undefined, 0, 'a', `${longest}x`)).toThrow('Device storage value exceeds 64 KiB.')
  // A total right at the limit is still valid, but leaves no room for another byte.
  expect(() => set(undefined, 20 * 1024 * 1024, 'a', 'x')).toThrow('Device storage is full.')
  // The total is one byte less than this record takes alone, which can't be.
  expect(() => set(record!, total - 1, 'b', 'x')).toThrow('Device storage byte count is corrupt.')
  expect(() => set({ ...record!, json: '[]' }, total, 'b', 'x')).toThrow('Device storage byte count is corrupt.')
  // Adds the longest value under the keys 1 to 16, each on top of the state before, until the
  // namespace overflows.
  const fill = (state: ReturnType<typeof set>, key: number): ReturnType<typeof set> =>
    key > 16 ? state : fill(set(state.record!, state.total, String(key), longest), key + 1)
  expect(() => fill({ record: record!, total }, 1)).toThrow('Device storage namespace is full.')
})
