/*
 * Checks the text a judge gets: when attempts count as code, how requests and results are
 * numbered, and that patches with secrets shrink to their header. The inputs are plain literals,
 * with nothing mocked.
 */
import { expect, test } from 'vitest'
import { withoutSecrets } from './attempt-diff'
import { isAboutCode, writeFusionInputs } from './fusion-inputs'

const stat = { files: 1, insertions: 2, deletions: 0 }
const nothing = { files: 0, insertions: 0, deletions: 0 }

// In the last row one missing stat outweighs a change elsewhere: the first attempt changed a file,
// yet the set is not about code.
test.each([
  [[stat, nothing], true],
  [[nothing, nothing], false],
  [[stat, null], false],
])('attempts with the changes %j are about code: %s', (diffs, expected) => {
  expect(isAboutCode(diffs)).toBe(expected)
})

test('the judge learns what was asked once, and which attempt answers what', () => {
  const attempt = (label: string, prompt: string) => ({ label, prompt, reply: `${label} says` })
  // "Why?" is asked twice, so three attempts give two requests, numbered by first appearance.
  const inputs = writeFusionInputs('Judge.', [attempt('One', 'Why?'), attempt('Two', 'How?'), attempt('Three', 'Why?')])
  expect(inputs.map((text) => text.split('\n')[0])).toEqual([
    'Judge.',
    '--- REQUEST 1 ---',
    '--- REQUEST 2 ---',
    '--- RESULT 1: One ---',
    '--- RESULT 2: Two ---',
    '--- RESULT 3: Three ---',
    '--- FUSION INPUTS END ---',
  ])
  // The closing marker is the last entry, which puts the third attempt at -2.
  expect(inputs.at(-2)).toContain('Answers request 1')
})

test('the judge reads the changes, but no keys and passwords', () => {
  const patchOf = (path: string, line: string) =>
    `diff --git a/${path} b/${path}\nindex 1..2\n--- a/${path}\n+++ b/${path}\n@@ -1 +1 @@\n-old\n+${line}\n`
  const code = patchOf('src/a.ts', 'new')
  // Besides plain code: a telling path, a key inside an ordinary file, and a patch without any
  // hunk.
  const diff = withoutSecrets(
    [
      code,
      patchOf('.env', 'PASSWORD=x'),
      patchOf('b.ts', `"sk-${'a'.repeat(30)}"`),
      'diff --git a/id_rsa b/id_rsa\nnew file mode 100644\n',
    ].join(''),
  )
  expect(diff).toBe(
    `${code}${['.env', 'b.ts', 'id_rsa'].map((path) => `diff --git a/${path} b/${path}\n(holds secrets, not shown)\n`).join('')}`,
  )
  const snapshot = { head: 'h', start: 's', commit: 'c' }
  const inputs = writeFusionInputs('Judge.', [{ label: 'One', prompt: 'Why?', reply: 'So', code: { snapshot, stat, diff: code } }])
  expect(inputs.join('\n')).toContain(`Final answer:\nSo\nDiff:\n${code.trimEnd()}\n--- END`)
})
