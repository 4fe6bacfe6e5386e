/*
 * Checks that a group is found with both kinds of slash, and that a skill directly below its
 * skills folder has none.
 */
import { expect, test } from 'vitest'
import { skillGroupFromPath } from './skill-records'

test.each([
  ['/shop/.opencode/skills/tools/lint/SKILL.md', 'tools'],
  ['C:\\shop\\skills\\tools\\lint\\SKILL.md', 'tools'],
  ['/skills/shop/.opencode/skills/lint/SKILL.md', undefined],
  ['/shop/SKILL.md', undefined],
])('%s is in the group %s', (path, group) => {
  expect(skillGroupFromPath(path)).toBe(group)
})
