/*
 * Covers the life of goal metadata in a fork: what cleaning removes or pauses, how a stored goal
 * is normalised when read, and where a long objective ends up after the fork. The last test pins
 * down the patch format in which metadata changes are expressed. The server operations are plain
 * functions passed in, so a local variable can play the stored metadata.
 */
import { expect, test, vi } from 'vitest'
import type { SessionRecord } from '../../runtime/opencode/records'
import { cleanForkMetadata, finishForkGoal } from './fork-metadata'
import { createMetadataPatch } from './session-metadata'
import { readSessionGoal } from './session-goal'

/**
 * The odd numbers are deliberate input for the reading test: 12.7 tokens come back as 12, and a
 * budget of -1 as null.
 */
const goal = { id: 'g', objective: 'Ship it', objectiveFile: false, status: 'active', tokensUsed: 12.7, tokenBudget: -1 }

// 'same' asks for the very same object, not an equal one, because finishForkGoal compares by
// identity to decide whether a patch is needed.
test.each([
  ['nothing of the application', { other: 1 }, 'same'],
  ['nothing to clean', { morvalen: { kind: 'review', originalSessionID: 'x' } }, 'same'],
  ['only a side conversation', { other: 1, morvalen: { btwSessionID: 'x' } }, { other: 1 }],
  [
    'a fork of a side conversation',
    { morvalen: { kind: 'btw', originalSessionID: 'x', btwBoundaryMessageID: 'm', work: 1 } },
    { morvalen: { work: 1 } },
  ],
  ['a scheduled run', { morvalen: { kind: 'scheduled', taskId: 't', pinned: true } }, { morvalen: { pinned: true } }],
  ['an active goal', { morvalen: { goal } }, { morvalen: { goal: { ...goal, status: 'paused', statusReason: 'paused in fork' } } }],
  ['a paused goal', { morvalen: { goal: { ...goal, status: 'paused' } } }, 'same'],
])('the metadata of a fork: %s', (_case, metadata, expected) => {
  const cleaned = cleanForkMetadata(metadata)
  if (expected === 'same') expect(cleaned).toBe(metadata)
  else expect(cleaned).toEqual(expected)
})

// A blank objective is accepted only when `objectiveFile` says that the text is kept elsewhere; an
// unknown status or an empty id makes the whole goal null.
test.each([
  [goal, { objective: 'Ship it', status: 'active', tokensUsed: 12, tokenBudget: null, turnsUsed: 0, statusReason: '' }],
  [
    { ...goal, objective: ' ', objectiveFile: true },
    { objective: '', objectiveFile: true },
  ],
  [{ ...goal, objective: ' ' }, null],
  [{ ...goal, status: 'done' }, null],
  [{ ...goal, id: '' }, null],
  ['text', null],
])('a goal is read as %j', (stored, expected) => {
  const read = readSessionGoal({ metadata: { morvalen: { goal: stored } } })
  if (expected) expect(read).toMatchObject(expected)
  else expect(read).toBeNull()
})

const fork = { id: 'fork', metadata: { morvalen: { goal: { ...goal, objective: '', objectiveFile: true } } } } as unknown as SessionRecord

// `kept` is the answer of writeObjective, and `goalId` is the goal that the fork has when asked
// just before the write.
test.each([
  ['is copied into a file of its own', { kept: true, goalId: 'g' }, { objective: '', objectiveFile: true }],
  ['stays inline when no file is kept', { kept: false, goalId: 'g' }, { objective: 'Long text', objectiveFile: false }],
  ['is left alone when the fork got another goal', { kept: false, goalId: 'other' }, { objective: '', objectiveFile: true }],
])('the objective of a fork %s', async (_rule, { kept, goalId }, expected) => {
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Stands in for the stored metadata: patchMetadata below applies the update to it and saves the
  // result.
  let metadata = fork.metadata!
  const writeObjective = vi.fn(async () => kept)
  await finishForkGoal('source', fork, {
    readObjective: async () => 'Long text',
    readGoalId: async () => goalId,
    writeObjective,
    patchMetadata: async (_id, update) => (metadata = update(metadata)),
  })
  // With another goal id the write must not happen at all, since it would put the source's text
  // under a goal that it does not belong to.
  expect(writeObjective).toHaveBeenCalledTimes(goalId === 'g' ? 1 : 0)
  // The goal is paused in all three cases, whatever became of the objective.
  expect(metadata).toEqual({ morvalen: { goal: { ...goal, ...expected, status: 'paused', statusReason: 'paused in fork' } } })
})

// A removed key is sent as null, nested objects are compared key by key, and an array goes whole:
// [1] to [1, 2] sends [1, 2]. Unchanged keys such as `keep` and `deep.same` are absent.
test('only what changed is sent to the server', () => {
  const former = { keep: { a: 1 }, gone: 2, list: [1], deep: { same: 1, drop: 2, change: { x: 1 } } }
  const next = { keep: { a: 1 }, list: [1, 2], deep: { same: 1, change: { x: 2 } }, added: { y: 1 } }
  const patch = createMetadataPatch(former, next)
  expect(patch).toEqual({ gone: null, list: [1, 2], deep: { drop: null, change: { x: 2 } }, added: { y: 1 } })
})
