import { expect, test } from 'vitest'
import { isAboutCode, writeFusionInputs } from './fusion-inputs'

const stat = { files: 1, insertions: 2, deletions: 0 }
const nothing = { files: 0, insertions: 0, deletions: 0 }

test.each([
  [[stat, nothing], true],
  [[nothing, nothing], false],
  [[stat, null], false],
])('attempts with the changes %j are about code: %s', (diffs, expected) => {
  expect(isAboutCode(diffs)).toBe(expected)
})

test('the judge learns what was asked once, and which attempt answers what', () => {
  const attempt = (label: string, prompt: string) => ({ label, prompt, reply: `${label} says` })
  const inputs = writeFusionInputs('Judge.', [attempt('One', 'Why?'), attempt('Two', 'How?'), attempt('Three', 'Why?')])
  expect(inputs.map((text) => text.split('\n')[0])).toEqual([
    'Judge.', '--- REQUEST 1 ---', '--- REQUEST 2 ---', '--- RESULT 1: One ---', '--- RESULT 2: Two ---', '--- RESULT 3: Three ---',
    '--- FUSION INPUTS END ---',
  ])
  expect(inputs.at(-2)).toContain('Answers request 1')
})
