/*
 * Checks how `actSeen` asks and tries again when the server refuses strange work. Each row scripts
 * the answers of the act and the decisions of the user, then compares the outcome and the number
 * of questions.
 */
import { expect, test, vi } from 'vitest'
import { ServerCallError } from '../../runtime/call-server'
import { askToAllow } from '../worktrees/withheld-parts'
import { actSeen } from './run-operation'

// Also covers the import that `actSeen` does at the time of asking.
vi.mock('../worktrees/withheld-parts', () => ({ askToAllow: vi.fn() }))

const withheld = new ServerCallError('Its files are left out.', 409, 'programs-withheld')
const unseen = new ServerCallError('Somebody else has written this branch.', 409, 'programs-unseen')

// In the last row two questions are used up, so the third refusal is thrown without asking.
test.each([
  ['begins once files that were left out, and then new commits, are allowed', [withheld, unseen, 'merged'], [true, true], 'merged'],
  ['is left when the user allows only the first', [withheld, unseen], [true, false], unseen],
  ['that is refused in spite of it all fails', [unseen, unseen, unseen], [true, true], unseen],
])('a merge of strange work %s', async (_, answers, decisions, outcome) => {
  const act = vi.fn()
  for (const answer of answers)
    act.mockImplementationOnce(() => (answer instanceof Error ? Promise.reject(answer) : Promise.resolve(answer)))
  // The mock is shared by the rows; calls counted in one would spoil the next.
  vi.mocked(askToAllow).mockReset()
  for (const decision of decisions) vi.mocked(askToAllow).mockResolvedValueOnce(decision)
  expect(await actSeen('/harbor', act).catch((error: unknown) => error)).toBe(outcome)
  expect(askToAllow).toHaveBeenCalledTimes(decisions.length)
})
