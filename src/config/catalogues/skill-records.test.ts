import { expect, test } from 'vitest'
import { filterExternalSkills, skillGroupFromPath, toSkillRecord } from './skill-records'

const skills = [
  ['lint', '/home/me/.claude/skills/lint/SKILL.md'],
  ['lint', '/home/me/.agents/skills/lint/SKILL.md'],
  ['test', 'C:\\shop\\.claude\\skills\\test\\SKILL.md'],
  ['deploy', '/shop/.opencode/skills/deploy/SKILL.md'],
  ['deploy', '/shop/.agents/skills/deploy/SKILL.md'],
].map(([name = '', path = '']) => toSkillRecord({ name, path, scope: 'user', source: 'opencode', sources: { md: {} }, renamable: true }))

test.each([
  ['all, when the server sets nothing', null, [0, 1, 2, 3, 4]],
  ['one of each name', { allDisabled: false, claudeDisabled: false }, [1, 2, 3]],
  ['none of one other tool', { allDisabled: false, claudeDisabled: true }, [1, 3]],
  ['only its own', { allDisabled: true, claudeDisabled: false }, [3]],
])('OpenCode uses %s', (_, switches, expected) => {
  expect(filterExternalSkills(skills, switches)).toEqual(expected.map((index) => skills[index]))
})

test.each([
  ['/shop/.opencode/skills/tools/lint/SKILL.md', 'tools'],
  ['C:\\shop\\skills\\tools\\lint\\SKILL.md', 'tools'],
  ['/skills/shop/.opencode/skills/lint/SKILL.md', undefined],
  ['/shop/SKILL.md', undefined],
])('%s is in the group %s', (path, group) => {
  expect(skillGroupFromPath(path)).toBe(group)
})
