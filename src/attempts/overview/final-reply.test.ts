import { expect, test } from 'vitest'
import type { MessageWithParts } from '../../runtime/opencode/records'
import { findFinalReply } from './final-reply'

function message(id: string, role: 'user' | 'assistant', text: string, error?: string): MessageWithParts {
  return { info: { id, role, ...(error && { error: { message: error } }) }, parts: text ? [{ type: 'text', text }] : [] } as never
}

const messages = [
  message('1', 'user', 'Do it'), message('2', 'assistant', 'First I look'), message('3', 'assistant', 'Done'), message('4', 'assistant', ''),
  message('5', 'user', 'Now undo that'), message('6', 'assistant', '', 'Overloaded'),
]

test('the last words of the last turn are what a session has come to, or why it came to nothing', () => {
  expect(findFinalReply(messages.slice(0, 4), undefined)).toEqual({ text: 'Done' })
  expect(findFinalReply(messages, undefined)).toEqual({ text: '', error: 'Overloaded' })
})

test('what was taken back does not count', () => {
  expect(findFinalReply(messages, '5')).toEqual({ text: 'Done' })
})
