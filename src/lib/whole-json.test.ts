/*
 * Checks that whole numbers too long for a number become bigints and are written back digit for
 * digit.
 */
import { expect, test } from 'vitest'
import { parseWholeJson, writeWholeJson } from './whole-json'

test('long whole numbers keep their digits, and nothing else changes', () => {
  const text =
    '{"id": 12345678901234567890, "all": [-9007199254740993, 1.2345678901234567, 1e-7, 1234567890123456e2], "a\\"1": "12345678901234567890"}'
  expect(parseWholeJson(text)).toEqual({
    id: 12345678901234567890n,
    all: [-9007199254740993n, 1.2345678901234567, 1e-7, 1234567890123456e2],
    'a"1': '12345678901234567890',
  })
  expect(writeWholeJson(parseWholeJson('[12345678901234567890,"a"]'))).toBe('[12345678901234567890,"a"]')
  // The trailing comma is refused by the first plain parse, before any number is marked.
  expect(() => parseWholeJson('[12345678901234567890,]')).toThrow(SyntaxError)
})
