/*
 * Checks that a space nobody can reach counts as unready only in the states 'preparing' and
 * 'failed': for these readState answers null, which matches the null a window sends, and otherwise
 * the refusal comes.
 */
import { expect, test } from 'vitest'
import { refuseIfChanged } from '../http/asked-state'
import { SpaceLosses } from './space-losses'

test.each([
  ['preparing', true],
  ['failed', true],
  ['running', false],
  ['exited', false],
  ['unreachable', false],
])(
  'a space that is %s while its engine does not answer: may a window delete it unasked that takes it for unready?',
  async (state, mayGo) => {
    const silent = () => Promise.reject(new Error('Nobody answers.'))
    // Only 'running' goes through requirePlace, the others through engineOf; both reject before
    // activity is needed.
    const parts = {
      book: { find: () => ({ state }) },
      places: { engineOf: silent },
      running: { find: () => (state === 'running' ? {} : undefined), requirePlace: silent },
    }
    const losses = new SpaceLosses({ info() {}, warn() {} }, parts as never)
    const refusal = refuseIfChanged(null, () => losses.readState('s-1'))
    await (mayGo ? expect(refusal).resolves.toBeUndefined() : expect(refusal).rejects.toMatchObject({ fields: { code: 'CHANGED' } }))
  },
)
