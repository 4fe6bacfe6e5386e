/*
 * Checks that rows which are made anew at every reading come out of `keepRows` as one lasting
 * object with plain colour styles.
 */
import type { ThemedDiffResult } from '@pierre/diffs'
import { expect, test } from 'vitest'
import { keepRows } from './kept-rows'

test('a line that is looked at again is the same object, in the colours of the page', () => {
  const style =
    '--diffs-token-light:var(--blue);--diffs-token-light-font-weight:bold;--diffs-token-dark:var(--blue);--diffs-token-dark-font-weight:bold'
  // As the workers' answers do.
  const packed = Object.defineProperty([], 0, {
    get: () => ({
      type: 'element',
      tagName: 'div',
      properties: {},
      children: [{ type: 'element', tagName: 'span', properties: { style }, children: [] }],
    }),
  }) as ThemedDiffResult['code']['additionLines']
  // Both sides are needed, as each gets wrapped, even an empty one.
  const result = { code: { additionLines: packed, deletionLines: [] } } as unknown as ThemedDiffResult

  const [line] = keepRows(result).code.additionLines
  expect(line).toMatchObject({ children: [{ properties: { style: 'color:var(--blue);font-weight:bold;' } }] })
  // The getter would give another object here; only the remembered row can be identical.
  expect(keepRows(result).code.additionLines[0]).toBe(line)
})
