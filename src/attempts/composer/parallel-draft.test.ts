/*
 * Pins down the pure functions on drafts without store or interface. Each test chains calls and
 * feeds the draft of one into the next, since none of them changes the draft it is given. Where
 * prompts change, the text passed in plays the part of what the composer holds at that moment.
 */
import { expect, test } from 'vitest'
import {
  addModel,
  addVariant,
  changeCount,
  countAttempts,
  createParallelDraft,
  findGoneModel,
  fitToProject,
  removeVariant,
  setModelVariant,
  switchVariant,
} from './parallel-draft'

const large = { providerID: 'lab', modelID: 'large' }
const small = { providerID: 'lab', modelID: 'small' }

test('the same model with the same thinking variant is one that makes more attempts', () => {
  let draft = addModel(addModel(createParallelDraft(large), { ...large, variant: 'high' }), small)
  // Position 1 is `large` with `high`, which goes from 1 to 2. Without its variant it equals
  // position 0 and is merged into it: 1 + 2 = 3. The first of the equals keeps its place.
  draft = setModelVariant(changeCount(draft, 1, 1), 1, undefined)
  expect(draft.variants[0]!.models).toEqual([
    { ...large, variant: undefined, count: 3 },
    { ...small, count: 1 },
  ])
  // After the merge position 1 is `small`; its count falls to 0 and it goes.
  draft = changeCount(draft, 1, -1)
  expect([draft.variants[0]!.models.length, countAttempts(draft)]).toEqual([1, 3])
})

test('a branch and commands go for the project that they were chosen for', () => {
  const chosen = { ...fitToProject(createParallelDraft(large), 'harbor'), baseBranch: 'release', setupCommands: ['make'] }
  // `toBe` asks for the very same object: a draft that already fits is not copied.
  expect(fitToProject(chosen, 'harbor')).toBe(chosen)
  // After a reload the draft may be there before its project.
  expect(fitToProject(chosen, null)).toBe(chosen)
  expect(fitToProject(chosen, 'lighthouse')).toMatchObject({ baseBranch: '', setupCommands: null, variants: chosen.variants })
})

test('the automatic model is none that could make an attempt', () => {
  const auto = { providerID: 'morvalen', modelID: 'auto' }
  // Both ways in are tried, creating a draft and adding to it.
  expect(countAttempts(addModel(createParallelDraft(auto), auto))).toBe(0)
})

test('each prompt keeps its text while another one is written, and the one that shows stays when one before it goes', () => {
  const second = addVariant(createParallelDraft(large), 'first')
  expect(second.text).toBe('first')
  const third = addVariant(second.draft, 'second')
  // Saves 'third' at position 2 before it shows position 1.
  const back = switchVariant(third.draft, 'third', 1)
  expect(back.text).toBe('second')
  // The changed text is saved at position 1 first. Then position 0 goes, and the active index
  // falls from 1 to 0 with its prompt.
  const left = removeVariant(back.draft, 'second, changed', 0)
  expect([left.text, left.draft.active, left.draft.variants.map(({ text }) => text)]).toEqual([
    'second, changed',
    0,
    ['second, changed', 'third'],
  ])
  const last = removeVariant(switchVariant(left.draft, left.text, 1).draft, 'third', 1)
  // The only prompt left cannot be removed.
  expect([last.text, removeVariant(last.draft, last.text, 0).draft.variants.length]).toEqual(['second, changed', 1])
})

test('a model that nobody offers any more is found, also as the judge, but not before the models are known', () => {
  const lab = { id: 'lab', name: 'Lab', models: [{ id: 'large', name: 'Large' }] }
  const providers = [lab] as unknown as Parameters<typeof findGoneModel>[1]
  const draft = createParallelDraft(large)
  const drafts = [draft, addModel(draft, small), { ...draft, judge: small }]
  expect(drafts.map((one) => findGoneModel(one, providers)?.modelID)).toEqual([undefined, 'small', 'small'])
  // `small` is missing here too, but an empty list means that nothing has been loaded.
  expect(findGoneModel(drafts[1]!, [])).toBeUndefined()
})
