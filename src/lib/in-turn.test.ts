/*
 * Runs named pieces of work that note what is running beside them, and reads from these notes
 * whether each kind of queue keeps its order and its limit.
 */
import { expect, test } from 'vitest'
import { fewAtATime, oneAtATime, oneAtATimeByKey } from './in-turn'
import { pause } from './pause'

function watch() {
  const running = new Set<string>()
  const seen: string[] = []
  const work =
    (name: string, fails = false) =>
    async () => {
      running.add(name)
      // Noted at each start, with names in the order in which they began: "a+c" means that c began
      // while a was still running.
      seen.push([...running].join('+'))
      await pause(1)
      running.delete(name)
      if (fails) throw new Error(name)
      return name
    }
  return { seen, work }
}

test('one thing begins when the one before has ended, also when that has failed', async () => {
  const { seen, work } = watch()
  const inTurn = oneAtATime()
  const failing = inTurn(work('a', true))
  const next = inTurn(work('b'))
  await expect(failing).rejects.toThrow('a')
  expect(await next).toBe('b')
  expect(seen).toEqual(['a', 'b'])
})

test('only what has the same key waits', async () => {
  const { seen, work } = watch()
  const inTurn = oneAtATimeByKey()
  await Promise.all([inTurn('one', work('a')), inTurn('one', work('b')), inTurn('other', work('c'))])
  expect(seen.slice(0, 2)).toEqual(['a', 'a+c'])
  // Whether c has ended when b begins depends on the timers, so both notes are right.
  expect(seen[2]).toMatch(/^(c\+)?b$/)
})

test('no more than a few run side by side, and a failure gives its place to the next', async () => {
  const { seen, work } = watch()
  const inTurn = fewAtATime(2)
  await Promise.allSettled([inTurn(work('a', true)), inTurn(work('b', true)), inTurn(work('c')), inTurn(work('d'))])
  expect(seen).toHaveLength(4)
  // Four notes show that c and d got the places of the two that failed, and no note may name more
  // than two.
  expect(Math.max(...seen.map((names) => names.split('+').length))).toBe(2)
})
