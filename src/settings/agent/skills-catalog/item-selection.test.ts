/*
 * Checks the selection rules by passing the keys that a click yields into the next reading. The
 * four items cover two sources and both grounds for being selectable: installable, or installed
 * already.
 */
import { expect, test } from 'vitest'
import type { SkillCatalogItem } from '../../../contract/config'
import { catalogSelectionKey, readSelection, toggleItem } from './item-selection'

const item = (sourceId: string, skillDir: string, facts: Partial<SkillCatalogItem> = {}): SkillCatalogItem => {
  return { sourceId, skillDir, skillName: skillDir, repoSource: 'a/b', installable: true, installed: { isInstalled: false }, ...facts }
}
const near = item('near', 'lint')
const broken = item('near', 'broken', { installable: false })
const far = item('far', 'lint')
/**
 * Can't be installed, but is there already, so it can still be selected.
 */
const others = item('far', 'old', { installable: false, installed: { isInstalled: true } })

// With nothing selected, the first selectable item sets the active source: `broken` is passed
// over, so it is 'near'. Selecting `far` moves it to 'far', and a click on `near` then changes
// nothing.
test('only skills of one source are selected together', () => {
  const visible = [broken, near, far, others]
  const none = readSelection(new Set(), visible, null)
  expect(none.all).toEqual([near])
  expect(none.canSelect(far)).toBe(true)
  expect(none.canSelect(broken)).toBe(false)
  const one = readSelection(toggleItem(none, far), visible, null)
  expect(one).toMatchObject({ items: [far], all: [far, others], activeSourceId: 'far' })
  expect(toggleItem(one, near)).toEqual(new Set([catalogSelectionKey(far)]))
  expect(readSelection(toggleItem(one, far), visible, null).items).toEqual([])
  expect(readSelection(toggleItem(none, far), [{ ...far, installed: { isInstalled: true } }], null).items).toEqual([])
  // What has gone out of sight isn't deleted with the rest.
  expect(readSelection(toggleItem(one, others), [others], null).items).toEqual([others])
})
