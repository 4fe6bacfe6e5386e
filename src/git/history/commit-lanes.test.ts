/*
 * Checks the lanes of the commit graph by drawing small histories as text. A history is written as
 * words, laid out, and each row comes back as the commit's lane followed by one sign and lane
 * number per line.
 */
import { expect, test } from 'vitest'
import type { HistoryCommit } from '../../contract/git-history'
import { assignCommitLanes } from './commit-lanes'

/** "a:b,c" is commit a with the parents b and c. */
function commitsOf(text: string): HistoryCommit[] {
  return text.split(' ').map((word) => {
    // A word without a colon is a commit without parents: the empty text is filtered out.
    const [hash = '', parents = ''] = word.split(':')
    return { hash, parents: parents.split(',').filter(Boolean), subject: '', author: '', time: 0, refs: [] }
  })
}

function draw(commits: HistoryCommit[], slots?: readonly (string | null)[]) {
  const laid = assignCommitLanes(commits, slots)
  const letters = { 'commit-lane': '|', 'top-stub': "'", 'bottom-stub': ',', 'merge-in': '<', 'branch-out': '>', passing: ':' }
  const rows = laid.rows.map(({ lane, connectors }) => {
    // A line that branches out is named by the lane it goes to, the others by where they come
    // from. "0 |0<1" is a commit in lane 0 that lane 1 runs into.
    return `${lane} ${connectors.map(({ type, fromLane, toLane }) => letters[type] + (type === 'branch-out' ? toLane : fromLane)).join('')}`
  })
  return { rows, slots: laid.slots }
}

test.each([
  ['a line down to the first commit', 'c:b b:a a', ['0 ,0', '0 |0', "0 '0"]],
  ['two tips that meet', 'x:a y:b b:a a:r', ['0 ,0', '1 ,1:0', '1 |1:0', '0 |0<1']],
  ['a merge opens a lane, and the next branch takes it again', 'm:a,b b:a a:r n:r', ['0 ,0>1', '1 |1:0', '0 |0<1', '1 ,1:0']],
  ['a merge of a branch that goes on', 't:b m:a,b b:r', ['0 ,0', '1 ,1>0:0', '0 |0:1']],
])('%s', (_name, history, expected) => {
  const commits = commitsOf(history)
  const { rows } = draw(commits)
  expect(rows).toEqual(expected)
  // Pages join without a seam.
  const first = draw(commits.slice(0, 2))
  // The second page starts with the slots that the first one left, and must give the same rows as
  // one pass.
  expect([...first.rows, ...draw(commits.slice(2), first.slots).rows]).toEqual(expected)
})
