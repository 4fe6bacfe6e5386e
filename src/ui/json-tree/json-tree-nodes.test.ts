/*
 * Checks the rows of fully opened trees: their ids, and what the limits leave of them.
 */
import { expect, it } from 'vitest'
import { translate, type Translate } from '../../i18n/translate'
import { buildJsonTree, flattenJsonTree, jsonValuePreview } from './json-tree-nodes'

const t: Translate = (key, params) => translate({}, key, params)
const rowsOf = (...given: Parameters<typeof buildJsonTree>) => flattenJsonTree(buildJsonTree(...given), () => true).map(({ node }) => node)

it('gives every node an id of its own', () => {
  // Unquoted, the key `a.b` would get the same id as `b` inside `a`.
  expect(rowsOf({ 'a.b': 1, a: { b: [2] } }).map(({ id }) => id)).toEqual(['root', 'root["a.b"]', 'root.a', 'root.a.b', 'root.a.b[0]'])
})

it('stops at its limits, and still tells how much there is', () => {
  // The root counts too, so the last element is dropped while the root still says `[3]`.
  const rows = rowsOf([{ deep: 1 }, 'x'.repeat(61), 3], { maxNodes: 3, maxDepth: 1 })
  expect(rows.map((row) => jsonValuePreview(row, t))).toEqual(['[3]', '{1 item}', `"${'x'.repeat(57)}..."`])
})
