/*
 * Small builders make user messages, answers and attachments, and tables of cases run them through
 * the pure functions for titles. Covered are which turns count, how they are written down for the
 * model, and how its answer is trimmed to a title. No server or store is involved.
 */
import { expect, test } from 'vitest'
import type { MessageWithParts, PartRecord } from '../../runtime/opencode/records'
import { collectTitleTurns, readTitle, writeTranscript } from './title-turns'

/**
 * An empty text gives no parts at all, which is how a wordless question is made.
 */
const parts = (id: string, text: string) => (text ? [{ id: `${id}:text`, type: 'text', text } as PartRecord] : [])
const user = (id: string, text = id) => ({ info: { id, role: 'user', time: { created: 1 } }, parts: parts(id, text) }) as MessageWithParts
/**
 * `fields` go over the defaults of a finished answer, so a case names only what differs, such as
 * `finish: 'length'`.
 */
const answer = (id: string, fields: object = {}, text = id) =>
  ({
    info: { id, role: 'assistant', finish: 'stop', time: { created: 1, completed: 2 }, ...fields },
    parts: parts(id, text),
  }) as MessageWithParts
/**
 * Carries its text in `info` and has no parts, unlike the other two builders.
 */
const attached = (id: string, metadata?: object) =>
  ({
    info: { id, role: 'synthetic', text: id, metadata, time: { created: 1 } },
    parts: [],
  }) as unknown as MessageWithParts

// Expected is "question answer" for each turn, joined by commas. Four turns u1 to u4 give 'u2
// a2,u3 a3,u4 a4': the oldest falls away.
test.each<[rule: string, records: MessageWithParts[], revert: string | undefined, expected: string]>([
  ['the last three, the oldest first', [1, 2, 3, 4].flatMap((n) => [user(`u${n}`), answer(`a${n}`)]), undefined, 'u2 a2,u3 a3,u4 a4'],
  ['the last answer of a turn', [user('u1'), answer('a1', { finish: 'tool-calls' }), answer('a2')], undefined, 'u1 a2'],
  ['none that failed', [user('u1'), answer('a1', { error: {} }), user('u2')], undefined, ''],
  ['none that was cut off', [user('u1'), answer('a1', { finish: 'length' })], undefined, ''],
  ['a wordless question with something attached', [attached('c1'), user('u1', ''), answer('a1')], undefined, 'u1 a1'],
  ['no wordless question alone', [user('u1', ''), answer('a1')], undefined, ''],
  ['a report is nothing attached', [attached('c1', { source: 'shell' }), user('u1', ''), answer('a1')], undefined, ''],
  ['only what was not reverted', [user('u1'), answer('a1'), user('u2'), answer('a2')], 'u2', 'u1 a1'],
  ['nothing while the revert is out of sight', [user('u1'), answer('a1')], 'u9', ''],
])('turns for a title: %s', (_rule, records, revert, expected) => {
  expect(
    collectTitleTurns(records, revert)
      .map((turn) => `${turn.user.info.id} ${turn.assistant.info.id}`)
      .join(),
  ).toBe(expected)
})

test('the model reads what was attached, asked and answered', () => {
  const turns = collectTitleTurns([attached('A diff'), user('Why?'), answer('Because.')], undefined)
  expect(writeTranscript(turns)).toBe('**Attached:** A diff\n\n**User:** Why?\n\n**Assistant:** Because.')
})

// Quotes, a leading label and asterisks are stripped, 300 characters are cut to 100, and an answer
// with nothing left gives null.
test.each([
  ['"Fix the login"\n', 'Fix the login'],
  ['\n\n**Title: Sort the list**', 'Sort the list'],
  ['x'.repeat(300), 'x'.repeat(100)],
  [' "" \n', null],
  [undefined, null],
])('the answer %j gives the title %j', (text, title) => {
  expect(readTitle(text)).toBe(title)
})
