/*
 * Runs KeptText against a small server: `held` is its one text, `taken` notes who saved which text
 * over which version, and `save` accepts a call or rejects it with 409. Before each test the
 * server gets three lines and `kept` begins with them. A page that is opened again is a second
 * KeptText with the same key, which finds in storage what the first has left there. Lost answers
 * are promises that never settle.
 */
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { ServerCallError } from '../../runtime/call-server'
import { KeptText, type SavedText, sendTypedTexts } from './kept-text'
import type { FormerText } from './project-context-store'

let held: SavedText
const taken = new Map<string, string>()
const save = vi.fn(async (text: string, { version, isRepeated, writer }: FormerText): Promise<SavedText> => {
  // The text that is there was written by this writer over the very version named now, so the page
  // merely missed an answer. With "B" saved over "of A" by one writer, "C" over "of A" from the
  // same writer passes.
  const isOwn = taken.get(JSON.stringify([held.text, version])) === writer.id
  const key = JSON.stringify([text, version])
  // A repeated text that was saved once and has been replaced since. KeptText then takes it as its
  // base, so that the merge sees what others have removed.
  const isTaken = isRepeated && text !== held.text && taken.has(key)
  // Sending what is there already passes even over an old version.
  if (isTaken || (version !== held.version && text !== held.text && !isOwn))
    throw new ServerCallError('Changed', 409, 'TEXT_CHANGED', { ...held, isTaken })
  taken.set(key, writer.id)
  return write(text)
})

function write(text: string): SavedText {
  // The version comes from the text alone, so a text that returns brings its old version back.
  return (held = { text, version: `of ${text}` })
}

const lines = (...all: string[]) => all.join('\n')
/**
 * Counts plain characters: 60 still fit, 61 are "long".
 */
const place = { key: 'note', save, measure: ({ length: count }: string) => ({ count, longest: 60 }) }

let kept: KeptText
beforeEach(() => {
  // Clears the noted calls but keeps the implementation, so the server goes on answering.
  save.mockClear()
  taken.clear()
  kept = new KeptText(place, write(lines('one', 'two', 'three')))
})

test('what two write into different lines is joined, whoever comes first', async () => {
  kept.type(lines('one', 'two', 'three, mine'))
  write(lines('one, theirs', 'two', 'three'))
  // One flush makes two calls here: the first gets 409, the merge leaves the joined text
  // "unsaved", and the loop sends it over the new version.
  expect(await kept.flush()).toBe(true)
  expect(held.text).toBe(lines('one, theirs', 'two', 'three, mine'))
  kept.type(lines('one, theirs', 'two, mine', 'three, mine'))
  kept.take(write(lines('one, theirs', 'two', 'three, mine', 'four')))
  await kept.flush()
  expect([kept.store.getState().text, held.text]).toEqual(Array(2).fill(lines('one, theirs', 'two, mine', 'three, mine', 'four')))
})

test.each([
  ['mine', lines('ONE', 'two', 'three')],
  ['theirs', lines('uno', 'two', 'three')],
] as const)('the user decides about lines that both have changed: %s', async (whose, expected) => {
  kept.type(lines('ONE', 'two', 'three'))
  write(lines('uno', 'two', 'three'))
  expect([await kept.flush(), kept.store.getState(), held.text]).toMatchObject([
    false,
    { status: 'clash', theirs: 'uno' },
    lines('uno', 'two', 'three'),
  ])
  // "mine" sends ONE over the version of uno. "theirs" puts uno back, which equals what the server
  // has, so nothing is sent.
  kept.settle(whose)
  expect(await kept.flush()).toBe(true)
  expect([kept.store.getState(), held.text]).toMatchObject([{ text: expected, status: 'saved' }, expected])
})

test.each([
  ['empty', '  \n'],
  ['long', 'x'.repeat(61)],
])('a text that is %s stays with its writer', async (status, text) => {
  kept.type(text)
  expect([await kept.flush(), kept.store.getState(), save.mock.calls.length]).toEqual([false, { text, status }, 0])
})

test.each(['leave', 'flush'] as const)('what a page could not send is joined with what was written since: %s', async (last) => {
  // No ServerCallError, so KeptText can't know whether the text arrived and holds it as
  // unanswered.
  save.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  kept.type(lines('one', 'two', 'three, mine'))
  // A page that crashes never leaves.
  await kept[last]()
  // Repeats the left text over its old version first. The 409 says that it was never taken, so it
  // is merged from its old base.
  const next = new KeptText(place, write(lines('one, theirs', 'two', 'three')))
  await next.flush()
  expect(held.text).toBe(lines('one, theirs', 'two', 'three, mine'))
})

test.each(['arrives', 'is lost'])('words that follow a save under way are saved when the page is left: their call %s', async (way) => {
  const answer = save.getMockImplementation()!
  // The server takes the text, but the page waits for the answer forever.
  const neverHeard = async (text: string, former: FormerText) => {
    await answer(text, former)
    return new Promise<SavedText>(() => {})
  }
  save.mockImplementationOnce(neverHeard)
  kept.type(lines('one', 'two', 'three, mi'))
  void kept.flush()
  kept.type(lines('one', 'two', 'three, mine'))
  save.mockImplementationOnce(way === 'arrives' ? neverHeard : () => new Promise(() => {}))
  kept.leave()
  await Promise.resolve()
  if (way === 'arrives') expect(held.text).toBe(lines('one', 'two', 'three, mine'))
  // The left text is repeated over the first version. If it had arrived, it equals `held`; if not,
  // `held` is "mi" by the same writer. Both pass without a clash.
  const next = new KeptText(place, held)
  expect([await next.flush(), held.text]).toEqual([true, lines('one', 'two', 'three, mine')])
})

test('a copy of a tab is no later call of the same writer', async () => {
  save.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  kept.type(lines('one', 'two', 'three, mine'))
  await kept.flush()
  await kept.flush()
  kept.type(lines('one', 'two', 'three, mine too'))
  await kept.flush()
  // The first two calls carry one text, so id and step stay. The answer to the second brings a new
  // writer.
  const [first, again, next] = save.mock.calls.map(([, { writer }]) => writer)
  expect(again).toEqual(first)
  expect(next!.id).not.toBe(first!.id)
})

/**
 * A sessionStorage in a Map, which a test can count, copy and put back. Call it inside a running
 * test, as onTestFinished needs one.
 */
function stubTab(): Map<string, string> {
  const values = new Map<string, string>()
  const sessionStorage = {
    getItem: (key: string) => values.get(key) ?? null,
    setItem: (key: string, value: string) => void values.set(key, value),
    removeItem: (key: string) => void values.delete(key),
  }
  vi.stubGlobal('window', { sessionStorage })
  onTestFinished(() => void vi.unstubAllGlobals())
  return values
}

test('what was typed before a reload that gave the page no time goes out by the next page, and only once', async () => {
  // Must come before the typing, which is noted in sessionStorage with each change of the store.
  const values = stubTab()
  kept.type(lines('one', 'two', 'three, mine'))
  // `kept` was never shown by a view, so it isn't among the open texts and its note counts as one
  // from before a reload.
  sendTypedTexts([place])
  await vi.waitFor(() => expect([held.text, values.size]).toEqual([lines('one', 'two', 'three, mine'), 0]))
  write('others')
  sendTypedTexts([place])
  expect(save).toHaveBeenCalledTimes(1)
})

test('an old state of the tab takes the place of no newer words', async () => {
  const values = stubTab()
  kept.type(lines('one', 'two', 'three, mi'))
  const before = [...values]
  save.mockRejectedValueOnce(new TypeError('Failed to fetch'))
  kept.type(lines('one', 'two', 'three, mine'))
  await kept.flush()
  // Puts the tab back to "mi", while local storage has the later "mine" from the failed flush. The
  // later `keptAt` wins, and local storage also wins a tie.
  for (const [key, value] of before) values.set(key, value)
  const next = new KeptText(place, held)
  expect([before.length, next.store.getState().text]).toEqual([1, lines('one', 'two', 'three, mine')])
  await next.flush()
})

test('what a page has sent as it was left, and others have deleted since, does not come back', async () => {
  const answer = save.getMockImplementation()!
  save.mockImplementationOnce(async (text, former) => {
    await answer(text, former)
    return new Promise(() => {})
  })
  kept.type(lines('one', 'two', 'three', 'mine'))
  kept.leave()
  // Has the first version again, so only `taken` can tell that "mine" was there in between.
  const found = write(lines('one', 'two', 'three'))
  const next = new KeptText(place, found)
  expect([await next.flush(), next.store.getState(), held.text]).toEqual([true, { text: found.text, status: 'saved' }, found.text])
})

test('who leaves the page in the middle of a word that is being saved clashes with nobody', async () => {
  const answer = save.getMockImplementation()!
  save.mockImplementationOnce(async (text, former) => {
    await answer(text, former)
    return new Promise(() => {})
  })
  kept.type(lines('one', 'two', 'three, mi'))
  void kept.flush()
  kept.type(lines('one', 'two', 'three, mine'))
  kept.leave()
  // Nothing is awaited after `leave`, so this page begins before the old one hears its answer and
  // drops the left text.
  const next = new KeptText(place, held)
  expect([await next.flush(), held.text]).toEqual([true, lines('one', 'two', 'three, mine')])
})

test('lines that were to be decided about as the page was left still are', async () => {
  kept.type(lines('ONE', 'two', 'three'))
  const found = write(lines('uno', 'two', 'three'))
  await kept.flush()
  // Sends nothing during a clash, but keeps the text without the version of uno. With that
  // version, the next page would write ONE over uno unasked.
  kept.leave()
  const next = new KeptText(place, found)
  expect([await next.flush(), next.store.getState().status, held.text]).toEqual([false, 'clash', found.text])
})
