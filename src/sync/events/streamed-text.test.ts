import { expect, test } from 'vitest'
import { joinLooseText, joinTexts, type StreamedTexts, takeDelta } from './streamed-text'

// A page learns of a text twice: as a whole, as it was at some moment, and by events since another moment. However the two
// moments lie, it must end up with every word once.

const text = Array.from({ length: 400 }, (_, index) => ` word${(index * 7919) % 400}`).join('')

test.each([
  // [first event heard, end of what was read, end of what was heard]
  ['read while events came', 100, 900, 1_300],
  ['read just before the first event', 900, 900, 1_300],
  ['read after the last event', 500, 900, 900],
  ['read ahead of the events, which arrive later', 500, 1_200, 900],
])('%s', (_, heardFrom, read, heardTo) => {
  const { text: joined, ahead } = joinLooseText(text.slice(heardFrom, heardTo), text.slice(0, read))
  let shown = joined
  let texts: StreamedTexts = { part: { messageID: 'm', ahead } }
  for (let at = heardTo; at < text.length; at += 7) {
    const taken = takeDelta(texts, 'part', text.slice(at, at + 7))
    shown += taken.addition
    texts = taken.texts
  }
  expect(shown).toBe(text)
})

test('a text that grew without a gap is never cut back', () => {
  expect(joinTexts('one two three', 'one two')).toEqual({ text: 'one two three', ahead: '' })
  expect(joinTexts('one', 'one two')).toEqual({ text: 'one two', ahead: ' two' })
})
