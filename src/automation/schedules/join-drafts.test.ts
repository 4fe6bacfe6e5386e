/*
 * Checks joinDrafts with pairs of edits to one base task. In each row stand the case, my draft,
 * theirs, the draft expected from both and whether that counts as a clash.
 */
import { expect, test } from 'vitest'
import type { TaskDraft } from '../../contract/scheduled-tasks'
import { joinDrafts } from './join-drafts'

const base: TaskDraft = {
  id: 't',
  name: 'Nightly',
  targetSessionId: '',
  enabled: true,
  schedule: { kind: 'daily', timezone: 'UTC', times: ['09:00'] },
  execution: { prompt: 'Tidy up', providerID: 'p', modelID: 'm' },
}
const withExecution = (change: Partial<TaskDraft['execution']>): TaskDraft => ({ ...base, execution: { ...base.execution, ...change } })

// In the last row the model and the agent belong to one part: mine is taken whole, so their agent
// "plan" is gone from the result.
test.each<[string, TaskDraft, TaskDraft, TaskDraft, boolean]>([
  [
    'other parts',
    { ...base, name: 'At night' },
    { ...withExecution({ prompt: 'Sweep' }), enabled: false },
    { ...withExecution({ prompt: 'Sweep' }), name: 'At night', enabled: false },
    false,
  ],
  ['the same part', withExecution({ prompt: 'Mop' }), withExecution({ prompt: 'Sweep' }), withExecution({ prompt: 'Mop' }), true],
  ['the same, to the same end', { ...base, name: 'At night' }, { ...base, name: 'At night' }, { ...base, name: 'At night' }, false],
  ['a model and its agent', withExecution({ modelID: 'n' }), withExecution({ agent: 'plan' }), withExecution({ modelID: 'n' }), true],
])('two change %s', (_what, mine, theirs, draft, isClash) => {
  // The join writes fields that are absent, such as `useDefaults`, as undefined. `toEqual` passes
  // over these, `toStrictEqual` would not.
  expect(joinDrafts(base, mine, theirs)).toEqual({ draft, isClash })
})
