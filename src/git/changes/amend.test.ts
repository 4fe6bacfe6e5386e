/*
 * Checks against the real commit store how a message that is being typed survives the start and
 * end of an amendment. Only the reading of the last commit is replaced, and it gives the same
 * message for any hash. Each test has a folder, and so a key, of its own.
 */
import { expect, test, vi } from 'vitest'
import { beginAmending, stopAmending } from './amend'
import { changeCommitWork, commitKey, getCommitWork } from './commit-store'

vi.mock('../history/history-api', () => ({ getCommitDetails: async () => ({ message: 'Mend the login\n' }) }))

test('what was typed for the next commit comes back after an amendment that was asked for twice', async () => {
  const key = commitKey('/shop')
  changeCommitWork(key, { message: 'Paint the ships' })
  // Both calls wait for the message before either writes. The second then finds `c0ffee` already
  // being amended and stops; otherwise it would put "Mend the login" aside in place of "Paint the
  // ships".
  await Promise.all([beginAmending('/shop', 'c0ffee'), beginAmending('/shop', 'c0ffee')])
  expect(getCommitWork(key).message).toBe('Mend the login')
  stopAmending('/shop')
  expect(getCommitWork(key).message).toBe('Paint the ships')
})

test('whoever rewords the last commit while an agent makes another one loses no word', async () => {
  const key = commitKey('/quay')
  changeCommitWork(key, { message: 'Paint the ships' })
  await beginAmending('/quay', 'c0ffee')
  changeCommitWork(key, { message: 'Mend the login for good' })
  stopAmending('/quay', true)
  expect(getCommitWork(key).message).toBe('Paint the ships\n\nMend the login for good')
})

test('a commit that is being made takes only its own message along', async () => {
  const key = commitKey('/pier')
  // The running commit has to be in the store beforehand, since `beginAmending` looks for it only
  // after its wait.
  changeCommitWork(key, { message: 'Paint the ships', running: 'commit' })
  await beginAmending('/pier', 'c0ffee')
  expect(getCommitWork(key)).toMatchObject({ message: 'Paint the ships', amended: null })
})
