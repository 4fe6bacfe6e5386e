/*
 * Checks how the commit store keeps messages across windows, reloads, merges, and changes of
 * branch. The store reads the browser's storage while its module loads, so every test opens a
 * window of the test browser before it imports the store. Storage events are sent by hand where
 * one window is to learn of another's change.
 */
import { expect, test } from 'vitest'
import type { GitStatus } from '../../contract/git'
import { createTestBrowser } from '../../shell/test-browser'

test('what several windows have written for their next commits is all there after a reload', async () => {
  const browser = createTestBrowser()
  const openWindow = async () => {
    browser.openWindow()
    return import('./commit-store')
  }
  // Both windows load before anything is written. The second therefore doesn't know the message
  // for `/one` and has to keep it from the storage when it writes its own.
  const [one, other] = [await openWindow(), await openWindow()]
  one.changeCommitWork('/one', { message: 'Mend the login' })
  other.changeCommitWork('/other', { message: 'Paint the ships' })
  other.changeCommitWork('/sent', { message: 'Sent' })
  // An empty message with nothing else to keep takes the entry out of the storage, so a reload
  // reads an empty message again.
  other.changeCommitWork('/sent', { message: '' })
  const amended = { commit: 'c0ffee', message: 'Mend' }
  one.changeCommitWork('/last', { message: 'Mend it', amended })
  const { getCommitWork } = await openWindow()
  expect(getCommitWork('/last')).toMatchObject({ message: 'Mend it', amended })
  expect(['/one', '/other', '/sent'].map((key) => getCommitWork(key).message)).toEqual(['Mend the login', 'Paint the ships', ''])
})

test('a message ends with its commit in all windows, which keep what was typed since', async () => {
  const browser = createTestBrowser()
  const openWindow = async () => {
    browser.openWindow()
    return import('./commit-store')
  }
  // The store's listener looks at the key alone and reads the storage anew, so null can stand for
  // both values.
  const tell = () => browser.tellStorage({ key: 'mv.gitCommitMessages.v1', oldValue: null, newValue: null })
  const [one, other] = [await openWindow(), await openWindow()]
  const amended = { commit: 'c0ffee', message: 'Mend', aside: 'Paint' }
  one.changeCommitWork('/a', { message: 'Mend', amended, sent: { message: 'Mend', after: 'c0ffee' } })
  tell()
  other.changeCommitWork('/a', { message: 'Mend the boat' })
  // The page that began the commit is gone, and the other one has found it in the history.
  const reloaded = await openWindow()
  // "Mend" is cut from the front of "Mend the boat", which leaves "the boat". The aside "Paint"
  // goes before it, with an empty line between.
  other.endSentMessage('/a')
  tell()
  for (const { getCommitWork } of [one, other, reloaded])
    expect(getCommitWork('/a')).toMatchObject({ message: 'Paint\n\nthe boat', amended: null })
})

test('what was written for the next commit is there again after a merge, whose own message ends with it', async () => {
  createTestBrowser().openWindow()
  const { changeCommitWork, endSentMessage, getCommitWork, keepMessageFromMerge } = await import('./commit-store')
  changeCommitWork('/a', { message: 'Paint' })
  keepMessageFromMerge('/a', true)
  expect(getCommitWork('/a').message).toBe('')
  changeCommitWork('/a', { message: 'Let the river in', sent: { message: 'Let the river in', after: 'c0ffee' } })
  // Git's status is quicker than the answer when a hook runs after the commit.
  keepMessageFromMerge('/a', false)
  // By now the message is "Let the river in", an empty line and "Paint". Taking the sent part off
  // the front leaves "Paint".
  endSentMessage('/a')
  expect(getCommitWork('/a').message).toBe('Paint')
})

test.each([
  ['M', ''],
  // The user has gone on in it.
  ['My', 'My'],
])(
  'the message %j that a model began goes along to another branch and over a pull, and is %j once its changes are committed there',
  async (typed, left) => {
    createTestBrowser().openWindow()
    const { changeCommitWork, dropOutdatedMessage, getCommitWork } = await import('./commit-store')
    // With no changed files the message would be dropped at the first look.
    const files = [{ path: 'a.txt', index: ' ', working_dir: 'M' }]
    const look = (current: string, commit: string, behind = 0) => {
      dropOutdatedMessage('/a', { current, commit, behind, files } as GitStatus)
      return getCommitWork('/a').message
    }
    changeCommitWork('/a', { message: typed, written: { message: 'M', branch: 'main', after: 'c0ffee', behind: 0 } })
    expect([look('main', 'c0ffee'), look('side', 'facade'), look('side', 'facade')]).toEqual([typed, typed, typed])
    // Being one behind is noted first. The new commit then brings that down to none, which counts
    // as a pull, not as a commit of these changes.
    expect([look('side', 'facade', 1), look('side', 'accede')]).toEqual([typed, typed])
    // A new commit on the same branch, with nothing fewer to pull, counts as the one that took the
    // changes. An untouched "M" goes, while "My" differs from what was written and stays.
    expect(look('side', 'decade')).toBe(left)
  },
)
