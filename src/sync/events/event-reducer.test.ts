/*
 * Applies events to a fresh folder state, which changes in place, and checks what is held
 * afterwards. The cases are those where an event does not simply win over the held copy: a newer
 * session, a compaction whose end has another id, repeated events, and a text whose end differs
 * from what was streamed.
 */
import { expect, test } from 'vitest'
import type { CompactionMessage, MessageRecord, PartRecord, SessionRecord } from '../../runtime/opencode/records'
import { createChildStore } from '../directories/child-store'
import { mergeMessagePage } from '../messages/page-merge'
import { applyDirectoryEvent } from './event-reducer'

test('an archived session that is being read comes back when another device restores it', () => {
  const info = { id: 's', title: 'Restored', directory: '/project', time: { created: 1, updated: 2 } } as SessionRecord
  // The held copy is newer (3 against 2) but archived. The result must keep its `updated: 3` and
  // follow the event only in that the archive mark is gone.
  const state = { ...createChildStore('/project', false).getState(), session: [{ ...info, time: { created: 1, updated: 3, archived: 4 } }] }
  applyDirectoryEvent(state, { type: 'session.created', properties: { info } })
  expect(state.session.map(({ time }) => time)).toEqual([{ created: 1, updated: 3 }])
})

test('the end of a compaction takes the place of its beginning, and never that of an earlier one', () => {
  const state = createChildStore('/project', false).getState()
  // Returns the whole list after each event, so that every step also checks that earlier
  // compactions stayed as they were.
  const tell = (id: string, created: number, status: CompactionMessage['status'], summary = '') => {
    const info = { id, sessionID: 's', role: 'compaction', reason: 'auto', time: { created }, status, summary } as const
    applyDirectoryEvent(state, { type: 'message.updated', properties: { info } })
    return (state.message.s as CompactionMessage[]).map((message) => `${message.id} ${message.status} ${message.summary}`)
  }
  tell('a', 1, 'running')
  // `a` still runs, so the end that arrives as `b` is stored under the id `a`.
  expect(tell('b', 2, 'completed', 'First')).toEqual(['a completed First'])
  // The beginning of this one was not heard.
  expect(tell('c', 3, 'completed', 'Second')).toEqual(['a completed First', 'c completed Second'])
  // The last one held, `c`, has ended with another status, so `d` gets a place of its own.
  expect(tell('d', 4, 'failed')).toEqual(['a completed First', 'c completed Second', 'd failed '])
  // The history names it otherwise.
  expect(tell('e', 5, 'failed')).toHaveLength(3)
})

test('a compaction whose events are repeated after its end shows once, as it was', () => {
  const state = createChildStore('/project', false).getState()
  const info = { sessionID: 's', role: 'compaction', reason: 'auto', time: { created: 1 } } as const
  // In the second round `a` is behind the ended copy, the delta finds no running compaction, and
  // `b` equals the held end in status and summary, so none of the three changes anything.
  for (let times = 0; times < 2; times++) {
    applyDirectoryEvent(state, { type: 'message.updated', properties: { info: { ...info, id: 'a', status: 'running', summary: '' } } })
    applyDirectoryEvent(state, { type: 'message.compaction.delta', properties: { sessionID: 's', delta: 'All' } })
    applyDirectoryEvent(state, { type: 'message.updated', properties: { info: { ...info, id: 'b', status: 'completed', summary: 'All' } } })
  }
  expect(state.message.s).toMatchObject([{ id: 'a', summary: 'All' }])
})

test.each([
  ['said its last words twice', 'To be or not to be to be', 'To be or not to be', 'To be or not to be'],
  ['knows more than an OpenCode that was cut off', 'To be or not', '', 'To be or not'],
])('the end of a text, told or read, settles a copy that %s', (_, held, ended, shown) => {
  const state = createChildStore('/project', false).getState()
  const partOf = (text: string, end?: number) => {
    return { id: 'p', sessionID: 's', messageID: 'm', type: 'text', text, time: { start: 1, end } } as PartRecord
  }
  const tell = (part: PartRecord) => {
    applyDirectoryEvent(state, { type: 'message.part.updated', properties: { sessionID: 's', part } })
  }
  tell(partOf(held))
  const info = {
    id: 'm',
    sessionID: 's',
    role: 'assistant',
    time: { created: 1, completed: 2 },
    error: { type: 'aborted' },
  } as MessageRecord
  // The same end takes two ways, first in a page that is read and then as an event, and both must
  // show the same text.
  const read = mergeMessagePage(state, 's', [{ info, parts: [partOf(ended, 2)] }])
  expect(read.part.m).toMatchObject([{ text: shown }])
  tell(partOf(ended, 2))
  expect(state.part.m).toMatchObject([{ text: shown }])
})
