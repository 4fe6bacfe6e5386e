/*
 * Checks which words, error and working time are read from the messages of a session. One small
 * chat of two turns serves all tests; its ids double as times, so the expected durations can be
 * worked out from them.
 */
import { expect, test, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageWithParts, SessionRecord } from '../../runtime/opencode/records'
import { findFinalReply, measureTurns, readFinalReply, takeTurn } from './final-reply'

function message(id: string, role: 'user' | 'assistant', text: string, error?: string): MessageWithParts {
  // The id gives the second: '3' is created at 3,000 ms and, being an answer, completed at 3,500.
  const created = Number(id) * 1_000
  const info = {
    id,
    role,
    time: { created, ...(role === 'assistant' && { completed: created + 500 }) },
    ...(error && { error: { message: error } }),
  }
  return { info, parts: text ? [{ type: 'text', text }] : [] } as never
}

/**
 * The first turn ends with an answer without text, the second with an error only, so each needs a
 * different fallback.
 */
const messages = [
  message('1', 'user', 'Do it'),
  message('2', 'assistant', 'First I look'),
  message('3', 'assistant', 'Done'),
  message('4', 'assistant', ''),
  message('60', 'user', 'Now undo that'),
  message('61', 'assistant', '', 'Overloaded'),
]

test('the last words of the last turn are what a session has come to, or why it came to nothing', () => {
  // Message 4 is empty, so the text comes from message 3.
  expect(findFinalReply(messages.slice(0, 4))).toEqual({ text: 'Done' })
  // The search for words stops at the last prompt: 'Done' belongs to the turn before and must not
  // show up beside the error.
  expect(findFinalReply(messages)).toEqual({ text: '', error: 'Overloaded' })
})

test('neither what was taken back counts, nor what followed the prompt that others got, too', async () => {
  const session = { id: 'a', directory: '/p', time: { created: 1, updated: 1 } } as SessionRecord
  // Taking back from message 60 on leaves messages 1 to 4.
  vi.spyOn(opencodeClient, 'getSession').mockResolvedValue({ ...session, revert: { messageID: '60' } })
  vi.spyOn(opencodeClient, 'getSessionMessages').mockResolvedValue({ items: messages, cursor: {} })
  expect(await readFinalReply(session)).toMatchObject({ text: 'Done' })
  // From '1' the turn ends before prompt 60, which leaves 4. No prompt follows '60', and without
  // an id nothing is found, so both keep all 6.
  expect([takeTurn(messages, '1'), takeTurn(messages, '60'), takeTurn(messages, undefined)].map(({ length }) => length)).toEqual([4, 6, 6])
})

test('neither the time between two turns is that of the model, nor that in which the user thinks about its questions', () => {
  // 1,000 to 4,500 is the first turn, 60,000 to 61,500 the second. The long gap between them isn't
  // counted.
  expect(measureTurns(messages)).toBe(3_500 + 1_500)
  const call = (tool: string, start: number, end: number) => ({ type: 'tool', tool, state: { status: 'completed', time: { start, end } } })
  const parts = [call('question', 2_100, 2_300), call('question', 2_200, 2_400), call('shell', 2_000, 2_500)]
  // The two questions overlap and merge into 2,100 to 2,400, so 300 ms go off the 5,000. The shell
  // call is work and takes nothing away.
  expect(measureTurns(messages.map((each) => (each.info.id === '2' ? { ...each, parts: parts as never } : each)))).toBe(4_700)
})
