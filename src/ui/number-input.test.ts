/*
 * Checks by tables of cases how a number is fitted to its limits and how typed text is read.
 */
import { expect, test } from 'vitest'
import { fitNumber, readNumber } from './number-input'

// Rounding comes before the limits: 0.9 becomes 1, then 0.95.
test.each([
  [0.1 + 0.2, { min: 0, max: 1, step: 0.1 }, 0.3],
  [120_500, { min: 1000, max: 1e8, step: 50_000 }, 120_500],
  [1, { min: 1000, max: 1e8, step: 50_000 }, 1000],
  [2.5, { min: -Infinity, max: Infinity, step: 1 }, 3],
  [0.9, { min: 0, max: 0.95, step: 1 }, 0.95],
])('%d within %o is %d', (number, limits, expected) => {
  expect(fitNumber(number, limits)).toBe(expected)
})

// In whole steps a comma goes only before exactly three digits, so "1,5" keeps it and is null.
test.each([
  ['0,7', 0.1, 0.7],
  ['0.7', 0.1, 0.7],
  ['1,500,000', 50_000, 1_500_000],
  ['300.000', 50_000, 300_000],
  ['1,5', 1, null],
  ['１６', 1, 16],
  [' ', 1, null],
])('“%s” in steps of %d is read as %s', (text, step, expected) => {
  expect(readNumber(text, step)).toBe(expected)
})
