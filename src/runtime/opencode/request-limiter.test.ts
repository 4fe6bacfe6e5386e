/*
 * Runs seven tasks through the two request queues and checks who starts when a place falls free.
 * Each task notes its name in `started` and stays open until `end` settles it, so the test decides
 * the order of endings.
 */
import { expect, test } from 'vitest'
import { pause } from '../../lib/pause'
import { queueBackgroundRequest, queueConfigRequest } from './request-limiter'

test('three run at once, at most two of a kind, and the session in view goes first', async () => {
  const started: string[] = []
  const ends = new Map<string, (failure?: Error) => void>()
  const task = (name: string) => () =>
    new Promise<string>((resolve, reject) => {
      started.push(name)
      ends.set(name, (failure) => (failure ? reject(failure) : resolve(name)))
    })
  // A task starts some promise steps after its place falls free, so `started` is read only after
  // this pause.
  const letOthersStart = () => pause(0)
  const end = (name: string, failure?: Error) => {
    ends.get(name)?.(failure)
    return letOthersStart()
  }
  const answers = [
    ...['a', 'b', 'c', 'd'].map((name) => queueConfigRequest(task(name))),
    queueConfigRequest(task('in view'), 'active-session'),
    ...['x', 'y'].map((name) => queueBackgroundRequest(task(name))),
  ]
  const results = Promise.allSettled(answers)
  await letOthersStart()
  expect(started).toEqual(['a', 'b', 'x'])
  await end('a', new Error('Failed'))
  // The background is still below its own limit, so the free place is its.
  expect(started).toEqual(['a', 'b', 'x', 'y'])
  await end('x')
  expect(started.slice(4)).toEqual(['in view'])
  // The order matters: `c` starts once `b` ends, `d` once `in view` does, and ending an unstarted
  // task does nothing.
  for (const name of ['b', 'y', 'in view', 'c', 'd']) await end(name)
  expect((await results).map((result) => (result.status === 'fulfilled' ? result.value : 'failed'))).toEqual([
    'failed',
    'b',
    'c',
    'd',
    'in view',
    'x',
    'y',
  ])
})
