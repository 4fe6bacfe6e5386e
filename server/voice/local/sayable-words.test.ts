/*
 * Checks how numbers, signs and unknown words are turned into words that a voice with this lexicon
 * can say.
 */
import { expect, it } from 'vitest'
import { makeSayable } from './sayable-words'

/**
 * Number words and "point", "dot" and "percent" must be in it, since they pass the lexicon step
 * too and would otherwise be spelled out.
 */
const lexicon = new Set(
  `the type script middle ware don't it is a main dot files percent point one two three five seven nine ninety forty twelve twenty hundred
  thousand million zero tee ess en pee em`.split(/\s+/),
)

it.each([
  ['The 3 files.', 'The three files.'],
  ['12,345 files, 99%', 'twelve thousand three hundred forty five files, ninety nine percent'],
  ['1.25 2.0.3 007', 'one point two five two point zero point three zero zero seven'],
  ['1000000 100 20', 'one million one hundred twenty'],
  ['TypeScript middleware', 'Type Script middle ware'],
  ['Don’t: main.ts', "Don't: main dot tee ess"],
  ["It's npm", 'It ess en pee em'],
])('says %j as %j', (text, words) => {
  expect(makeSayable(text, lexicon)).toBe(words)
})
