/*
 * Feeds short sequences of events into an `EventQueue` and compares what comes out with an
 * expected list. Small builders make the events, all about session `s`, so that two of one kind
 * share a merging key unless a case names another part. The table sets sequences that shrink
 * beside ones in which an event in between must keep its neighbours apart. The last test covers
 * the size limit of a delivery.
 */
import { expect, test } from 'vitest'
import type { OpenCodeEvent } from '../../runtime/opencode/events'
import { EventQueue } from './event-queue'

const of = { sessionID: 's', messageID: 'm', partID: 'p' }
/**
 * The part is the merging key: `a` and `b` for `p` become `ab`, while `b` for `q` stays an event
 * of its own.
 */
const delta = (text: string, partID = 'p'): OpenCodeEvent => {
  return { type: 'message.part.delta', properties: { ...of, partID, field: 'text', delta: text } }
}
const status = (type: 'busy' | 'idle'): OpenCodeEvent => ({ type: 'session.status', properties: { sessionID: 's', status: { type } } })
const idle: OpenCodeEvent = { type: 'session.idle', properties: { sessionID: 's' } }
const failed = { type: 'session.error', properties: { sessionID: 's', error: { type: 'unknown', message: 'No' } } } as OpenCodeEvent
const whole: OpenCodeEvent = {
  type: 'message.part.updated',
  properties: { sessionID: 's', part: { id: 'p', sessionID: 's', messageID: 'm', type: 'text', text: 'whole', time: { end: 1 } } },
}
/**
 * The empty list does not matter here: the queue goes by `messageID` and closes the waiting deltas
 * of `m`.
 */
const replaced: OpenCodeEvent = { type: 'message.parts.replaced', properties: { ...of, parts: [] } }
const removed: OpenCodeEvent = { type: 'message.removed', properties: of }
const completed = (created: number): OpenCodeEvent => ({ type: 'message.patched', properties: { ...of, patch: { time: { created } } } })
const patched = (patch: object): OpenCodeEvent => ({ type: 'session.patched', properties: { sessionID: 's', patch } })
const committed: OpenCodeEvent = { type: 'session.revert.committed', properties: { sessionID: 's', to: 'm' } }

test.each<[string, OpenCodeEvent[], OpenCodeEvent[]]>([
  ['deltas of one part, also around other events', [delta('a'), delta('b'), status('busy'), delta('c')], [delta('abc'), status('busy')]],
  ['no deltas of two parts', [delta('a'), delta('b', 'q')], [delta('a'), delta('b', 'q')]],
  ['the newest status', [status('busy'), status('idle')], [status('idle')]],
  [
    'patches field by field',
    [patched({ title: 'a', time: { updated: 1 } }), patched({ cost: 2, time: { idle: 3 } })],
    [patched({ title: 'a', cost: 2, time: { updated: 1, idle: 3 } })],
  ],
  ['nothing past the end of a run', [status('busy'), idle, status('busy')], [status('busy'), idle, status('busy')]],
  [
    'no end of a run with that of the next one, after a failure',
    [patched({ time: { idle: 1 } }), failed, patched({ time: { idle: 2 } })],
    [patched({ time: { idle: 1 } }), failed, patched({ time: { idle: 2 } })],
  ],
  ['nothing past a whole text', [delta('a'), whole, delta('b')], [delta('a'), whole, delta('b')]],
  ['nothing past a replacement of all parts', [delta('a'), replaced, delta('b')], [delta('a'), replaced, delta('b')]],
  [
    'nothing past a removed message',
    [completed(1), delta('a'), removed, completed(2), delta('b')],
    [completed(1), delta('a'), removed, completed(2), delta('b')],
  ],
  [
    'nothing past a committed revert',
    [patched({ revert: null }), committed, patched({ title: 'b' })],
    [patched({ revert: null }), committed, patched({ title: 'b' })],
  ],
])('merges %s', (_, events, delivered) => {
  const queue = new EventQueue()
  for (const event of events) queue.add(event)
  // One `take` suffices, as no case comes near the limit of a batch. Strict equality also catches
  // a merged event with a stray `undefined` field.
  expect(queue.take()).toStrictEqual(delivered)
  expect(queue.isEmpty).toBe(true)
})

test('a long wait is delivered in pieces, in order', () => {
  const queue = new EventQueue()
  // Each index names a part of its own, so nothing merges and all 2,500 events wait.
  const events = Array.from({ length: 2_500 }, (_, index) => delta(`${index}`, `part ${index}`))
  for (const event of events) queue.add(event)
  // These hold 1,000, 1,000 and 500 events. Joined again they must equal the input, so none may be
  // lost, doubled or moved.
  const batches = [queue.take(), queue.take(), queue.take()]
  expect(Math.max(...batches.map(({ length }) => length))).toBeLessThanOrEqual(1_000)
  expect(batches.flat()).toStrictEqual(events)
})
