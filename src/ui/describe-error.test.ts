/*
 * Checks the text of an error report with everything known, with a bare string and with nothing at
 * all.
 */
import { expect, test } from 'vitest'
import { describeError } from './describe-error'

test('a report holds what is known of the error and nothing else', () => {
  const labels = { unknownError: 'Unknown error', componentStackLabel: 'Component stack:' }
  const error = new TypeError('no steps')
  // A real stack would differ with the place of the checkout, so a fixed one is set.
  error.stack = 'TypeError: no steps\n    at Plan'
  expect(describeError(error, { ...labels, componentStack: '\n    at Plan' })).toBe(
    'TypeError: no steps\n\nStack:\nTypeError: no steps\n    at Plan\n\nComponent stack:\n    at Plan',
  )
  // A string has no stack, so its text is the whole report.
  expect(describeError('offline', labels)).toBe('offline')
  expect(describeError(undefined, labels)).toBe('Unknown error')
})
