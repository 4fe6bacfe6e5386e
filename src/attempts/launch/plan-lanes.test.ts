/*
 * Checks how a draft of prompts and models is turned into lanes, with their titles, branch names
 * and numbers, and what keeps a draft from being launched. The functions under test are pure, so
 * each case builds its input by hand and compares whole results.
 */
import { expect, test } from 'vitest'
import { createParallelDraft } from '../composer/parallel-draft'
import { findLaunchGap, findNextIndex, nameOfLane, planLanes, slugOfRun, titleOfLane, titleOfRun } from './plan-lanes'

test('every lane has a name and a title of its own', () => {
  const model = (modelID: string, count = 1) => ({ providerID: 'lab', modelID, count })
  const variants = [
    { text: 'one', models: [model('a'), model('b')] },
    { text: 'two', models: [{ ...model('a', 2), displayName: 'Model A' }] },
  ]
  // Only `variants` matters to the plan; the empty draft fills in the remaining fields.
  const lanes = planLanes({ ...createParallelDraft(null), variants })
  // A number appears only where a model has several attempts at one prompt: `lab-a` has none under
  // the first prompt and gets 1 and 2 under the second, where its count is 2.
  expect(lanes.map((lane) => [lane.prompt, nameOfLane(lane, 'fix-login'), titleOfLane(lane, 'Fix login')])).toEqual([
    ['one', 'g1/fix-login/lab-a', 'a · A · Fix login'],
    ['one', 'g1/fix-login/lab-b', 'b · A · Fix login'],
    ['two', 'g2/fix-login/lab-a/1', 'Model A #1 · B · Fix login'],
    ['two', 'g2/fix-login/lab-a/2', 'Model A #2 · B · Fix login'],
  ])
})

test('what is missing for a start is told one by one', () => {
  const model = { providerID: 'lab', modelID: 'a', count: 1 }
  const gapOf = (...variants: { text: string; models: (typeof model)[] }[]) => findLaunchGap({ ...createParallelDraft(null), variants })
  // Blank text counts as no words, and words are asked for before a model is.
  expect(gapOf({ text: ' ', models: [] })).toEqual({ what: 'words' })
  expect(gapOf({ text: 'one', models: [model] })).toEqual({ what: 'attempts' })
  // The second prompt is the first with a gap, hence B. With a single prompt the letter is left
  // out.
  expect(gapOf({ text: 'one', models: [model] }, { text: 'two', models: [] })).toEqual({ what: 'model', letter: 'B' })
  expect(gapOf({ text: 'one', models: [{ ...model, count: 2 }] })).toBeNull()
})

test('one more attempt of a model gets a number that none has, also after one was put away', () => {
  const model = { providerID: 'lab', modelID: 'a' }
  const lanes = [
    { ...model, index: 3 },
    { ...model, runGroup: 'g2' },
    { ...model, modelID: 'b' },
  ]
  // The highest number counts, not how many lanes there are: 3 gives 4. A lane without a number
  // counts as 1, so g2 gives 2, and g3 has no such model yet.
  expect([findNextIndex(lanes, model), findNextIndex(lanes, model, 'g2'), findNextIndex(lanes, model, 'g3')]).toEqual([4, 2, undefined])
})

test.each([
  ['\n  ## Fix the login!\nIt fails', 'Fix the login!', 'fix-the-login'],
  ['Do as @/home/anna/pier/src/, @/home/anna/LICENSE does', 'Do as src, @LICENSE does', 'do-as-src-license-does'],
  ['修复登录', '修复登录', 'multi-run'],
  ['Größe ändern', 'Größe ändern', 'grosse-andern'],
  ['Move @src/harbor/lamps.ts to @lab/lights', 'Move lamps.ts to @lab/lights', 'move-lamps-ts-to-lab-lights'],
  [`${'word '.repeat(30)}`, 'word '.repeat(16).trim(), 'word-word-word-word-word-word-word-word-word-word'],
])('a run is called after the first line of %j', (prompt, title, slug) => {
  // The slug is made from the title, so both limits apply: 80 characters hold 16 times "word ",
  // then 50 hold ten times "word-", whose last hyphen is dropped.
  expect([titleOfRun(prompt), slugOfRun(titleOfRun(prompt))]).toEqual([title, slug])
})
