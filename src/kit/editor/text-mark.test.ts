/*
 * Replays the successive states of a text through `moveMark`, feeding each result into the next
 * step, and checks after each that the mark stands where the case draws it.
 */
import { expect, test } from 'vitest'
import { moveMark } from './text-mark'

/** "|" stands at the mark. */
test.each([
  ['typed at the mark', 'Count:|', 'Count:| please'],
  ['typed before it', 'Count:| up', 'Now count:| up'],
  ['typed behind it', 'Count:| up', 'Count:| up now'],
  ['deleted around it', 'Count (them| all) up', 'Count (|) up'],
  ['the first letter, and another in its place', '|', '|a', '|', '|b'],
  ['the same letters once more', 'aa|aa', 'aa|aaa'],
  ['sent, and the next message begun', 'Count:| up', '|', 'Next|', 'Next one|'],
  ['replaced as a whole', '|Count', 'Begin|'],
])('a mark keeps its place: %s', (_, ...steps) => {
  const [first, ...others] = steps.map((step) => ({ text: step.replace('|', ''), at: step.indexOf('|') }))
  let mark = first!
  for (const step of others) {
    mark = moveMark(mark, step.text)
    // A replaced text gives `Infinity`, which means its end: capped, it is 4 for "Next".
    expect({ ...mark, at: Math.min(mark.at, step.text.length) }).toEqual(step)
  }
})
