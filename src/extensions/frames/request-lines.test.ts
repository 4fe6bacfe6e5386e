/*
 * Floods the quick line with 600 calls of one extension, adds one of another, and answers them by
 * hand.
 */
import { expect, test } from 'vitest'
import { inQuickLine } from './request-lines'

test('a flood of one extension takes two connections at most, keeps others waiting no longer than that, and has an end', async () => {
  const answers: (() => void)[] = []
  const ask = (guestId: string) =>
    inQuickLine({ guestId, isCurrent: () => true }, () => new Promise<void>((resolve) => answers.push(resolve)))
  const flood = Array.from({ length: 600 }, () =>
    ask('flood').then(
      () => true,
      () => false,
    ),
  )
  let isOtherAnswered = false
  void ask('other').then(() => (isOtherAnswered = true))
  await expect.poll(() => answers.length).toBe(2)
  answers.shift()!()
  await expect.poll(() => answers.length).toBe(2)
  // The latest call is the other extension's: it was queued for the two shared places while the
  // flood's third still waited in its own line.
  answers.pop()!()
  await expect.poll(() => isOtherAnswered).toBe(true)
  expect(await Promise.all(flood.slice(500))).toEqual(Array.from({ length: 100 }, () => false))
})
