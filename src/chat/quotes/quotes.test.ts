/*
 * Checks how quotes find their way back to their source and on to the composer. The cases go from
 * the place of a quote within a text, to the message it came from, to the marks that are published
 * for it, and end with a comment that is written on a passage and attached as a draft.
 */
import { describe, expect, test, vi } from 'vitest'
import { sessionContentPlace } from '../../sessions/drafts/content-place'
import { useContextDraftsStore } from '../../sessions/drafts/context-drafts-store'
import { answer, prompt, text as said } from '../messages/test-messages'
import { createTranscriptModeller } from '../transcript/turns/transcript-model'
import { createChatQuoteStore } from '../../kit/quotes/chat-quote-store'
import { type ContextMark, createContextMarkPublisher } from './context-marks'
import { locateQuoteAnchor, quoteAnchorFromText } from '../../kit/quotes/quote-anchor'
import { findQuoteSource } from './quote-source'

// A text that occurs once is found even if its surroundings changed. One that occurs twice needs a
// prefix that fits, else the answer is null. In the sixth case x is at 1, 5 and 9 with equal
// surroundings, and start 6 picks the nearest, 5. The last one finds an occurrence that overlaps
// an earlier one.
test.each([
  ['one two', { text: 'two', prefix: 'changed' }, 4],
  ['one two', { text: 'three' }, null],
  ['a x b x', { text: 'x' }, null],
  ['a x b x', { text: 'x', prefix: 'b ' }, 6],
  ['a x b x', { text: 'x', prefix: 'c ' }, null],
  ['-x- -x- -x-', { text: 'x', prefix: '-', suffix: '-', start: 6 }, 5],
  ['aaa', { text: 'aa', prefix: 'a' }, 1],
])('in %j the quote %j is at %j', (text, anchor, index) => {
  expect(locateQuoteAnchor(text, { ...quoteAnchorFromText(''), ...anchor })).toBe(index)
})

describe('the message that a quote was taken from', () => {
  // Marks the first part of the prompt as a quote, whose words must not count as the prompt's own.
  const sentQuote = { morvalenContext: { kind: 'chat-quote', quote: 'Gone by now', text: '' } }
  const messages = [
    prompt(said('> Gone by now', sentQuote), said('How long does rye take?')),
    answer([said('1. Let the **rye** rest [overnight](https://example.com/rest).\n\n```sh\nbake 40\n```')]),
    answer([said('Rye again: the oven must be hot before the rye goes in.')]),
  ]
  const model = createTranscriptModeller()(messages, { retryOverlay: null, showTurnChangedFiles: false, groupsActivity: true })

  test('is the one with its id', () => {
    // "rye" is in both answers, but a loaded id decides before any words are compared.
    expect(findQuoteSource(model, messages[2]!.info.id, quoteAnchorFromText('rye'))).toBe(messages[2]!.info.id)
  })

  // In the third case the 13 letters before the quote aren't in the message, but the 16 after it
  // suffice, as 12 are needed. "Buy" has only 3, so "rye" isn't looked for without it.
  test.each([
    [{ prefix: 'Let the ', text: 'rye', suffix: ' rest overnight.bake 40' }, 1],
    [{ prefix: 'overnight.bake ', text: '40' }, 1],
    [{ prefix: 'output of a tool', text: 'Rye', suffix: ' again: the oven must' }, 2],
    [{ prefix: 'bake ', text: '45' }, null],
    [{ prefix: 'Buy ', text: 'rye' }, null],
    [{ text: 'Gone by now' }, null],
  ])('is found in a fork by the words %j', (anchor, index) => {
    const source = findQuoteSource(model, 'msg_original', { ...quoteAnchorFromText(''), ...anchor })
    expect(source).toBe(index === null ? null : messages[index]!.info.id)
  })
})

// An owner keeps its place while its marks are replaced, so c stands before b. Once emptied it
// loses the place, and d comes last.
test('marks keep the order of their owners, and only changes are told', () => {
  const publisher = createContextMarkPublisher()
  const listener = vi.fn()
  publisher.subscribe(listener)
  const publish = (owner: string, ...ids: string[]) =>
    publisher.publishMarks(
      owner,
      ids.map((id) => ({ id }) as ContextMark),
    )
  const ids = () => publisher.getMarks().map(({ id }) => id)
  // Neither an owner that had no marks nor a focus that stays null is a change.
  publish('first')
  publisher.focusMark(null)
  expect(listener).not.toHaveBeenCalled()
  publish('first', 'a')
  publish('second', 'b')
  publish('first', 'c')
  expect(ids()).toEqual(['c', 'b'])
  publish('first')
  publish('first', 'd')
  expect(ids()).toEqual(['b', 'd'])
  // One call for each of a, b, c, the emptying and d.
  expect(listener).toHaveBeenCalledTimes(5)
})

test('a comment on a passage goes to the composer that it was begun for, on its server, and follows that into another folder', () => {
  const placeIn = (directory: string, sessionId = 'ses_1') => sessionContentPlace({ runtimeKey: 'other server', directory, sessionId })
  const store = createChatQuoteStore()
  store.open(placeIn('/p'), { markdownText: 'old' })
  store.open(placeIn('/p'), { markdownText: 'new', messageId: 'msg_1' })
  // The second opening has the number 2, which the field must name to be heard.
  store.setText(' Why? ', 2)
  // The field of an earlier quote has no say.
  store.setText('late', 1)
  // Refused are the cancelling of the first quote and the move to another session. Only the same
  // session in another folder is followed.
  expect([store.cancel(1), store.follow(placeIn('/p', 'ses_2')), store.follow(placeIn('/moved'))]).toEqual([false, false, true])
  store.attach()
  expect(store.getState().status).toBe('closed')
  const drafts = ['/p', '/moved'].map((directory) => useContextDraftsStore.getState().getDrafts(placeIn(directory).contextTarget))
  expect(drafts).toMatchObject([[], [{ source: 'chat-quote', fileLabel: 'msg_1', code: 'new', text: 'Why?' }]])
})
