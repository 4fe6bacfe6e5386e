/*
 * Checks which linked work a session shows, given its revert point and the pull request of its
 * branch.
 */
import { expect, test } from 'vitest'
import type { LinkedWork } from '../../contract/sessions'
import { listLinkedWork } from './linked-work'

/**
 * Message ids are compared as strings. With a revert at msg_5, the issue from msg_1 stays, while
 * the pull request from msg_5 itself is hidden, so the issues show again.
 */
const issue: LinkedWork = { kind: 'issue', label: '#1', title: 'Gulls', messageID: 'msg_1' }
const pull: LinkedWork = { kind: 'pull', label: '#2', title: 'Lamps', messageID: 'msg_5' }

test.each([
  ['its pull requests in place of issues', { '/1': issue, '/2': pull }, undefined, null, ['#2']],
  ['issues while the message with the pull request is taken back', { '/1': issue, '/2': pull }, 'msg_5', null, ['#1']],
  ['nothing that the pull request of its branch says already', { '/1': issue, '/2': pull }, undefined, { url: '/2' }, []],
  ['nothing where nothing was linked', undefined, undefined, null, []],
])('a session shows %s', (_what, linkedWork, hiddenFrom, branchPull, labels) => {
  // `revert` is left out entirely when nothing is taken back.
  const session = { metadata: { morvalen: { linkedWork } }, ...(hiddenFrom && { revert: { messageID: hiddenFrom } }) }
  expect(listLinkedWork(session, branchPull).map(({ label }) => label)).toEqual(labels)
})
