/*
 * Checks how `mergeTimeline` orders and groups comments and commits, and that keys hold when other
 * entries come first. Both helpers derive time and name from one minute, so a result can be read
 * back: `c5` is the comment of minute 5.
 */
import { expect, test } from 'vitest'
import type { PullDetail, TrackerComment } from '../../contract/trackers'
import { mergeTimeline } from './timeline'

const at = (minute: number) => new Date(Date.UTC(2030, 0, 1, 0, minute)).toISOString()
const comment = (minute: number): TrackerComment => {
  return { author: null, body: '', createdAt: at(minute), url: `c${minute}`, path: null, line: null, review: null }
}
const commit = (minute: number): PullDetail['commits'][number] => {
  return { sha: `s${minute}`, headline: '', author: null, authorName: null, committedAt: at(minute), url: '' }
}

test('commits between two comments stand together, and one of the same moment as a comment behind it', () => {
  // Neither list is in order, so the expected result needs the sort.
  const timeline = mergeTimeline([comment(5), comment(1)], [commit(4), commit(2), commit(5), commit(3)])
  expect(timeline.map((entry) => (entry.kind === 'comment' ? entry.comment.url : entry.commits.map(({ sha }) => sha).join()))).toEqual([
    'c1',
    's2,s3,s4',
    'c5',
    's5',
  ])
})

test('an entry stays the same one when others come before it, and so does a reply that is being written there', () => {
  const keys = (...comments: TrackerComment[]) => mergeTimeline(comments, []).map(({ key }) => key)
  // Address and moment are the same for both verdicts, so only the login tells them apart.
  const verdict = (login: string): TrackerComment => ({ ...comment(0), url: '', author: { login }, review: 'approved' })
  const [thread] = keys(comment(5))
  const all = keys(verdict('ada'), verdict('ben'), comment(5))
  expect(all.at(-1)).toBe(thread)
  // Keys made of the address alone would give two here.
  expect(new Set(all).size).toBe(3)
})
