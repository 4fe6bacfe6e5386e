/*
 * Pins down which comment drafts survive being stored, and what is made of stored data when it is
 * read. The first tests push against the limits on chats, comments and total size. The last one
 * feeds in old, damaged and foreign data and expects usable drafts or none.
 */
import { expect, test } from 'vitest'
import { type InlineCommentDraft, migrateInlineCommentDrafts, persistInlineCommentDrafts } from './comment-draft-storage'

const draft = (id: string, fields: Partial<InlineCommentDraft> = {}): InlineCommentDraft => ({
  id,
  source: 'file',
  fileLabel: 'a.ts',
  startLine: 1,
  endLine: 1,
  code: '',
  language: 'ts',
  text: '',
  ...fields,
})

/**
 * Splits each row into the two records that are stored side by side, both keyed by chat.
 */
function store(chats: [key: string, touchedAt: number, drafts: InlineCommentDraft[]][]) {
  const drafts = Object.fromEntries(chats.map(([key, , list]) => [key, list]))
  return persistInlineCommentDrafts({ drafts, touchedAt: Object.fromEntries(chats.map(([key, time]) => [key, time])) })
}

test('keeps the chats touched last, and of each its newest comments', () => {
  const many = Array.from({ length: 120 }, (_, index) => draft(`d${index}`))
  const chats = Array.from({ length: 60 }, (_, index): [string, number, InlineCommentDraft[]] => {
    // Only the chat touched last gets 120 comments, so both limits show in one run: chat10 to
    // chat59 remain of the 60, and d20 to d119 of the comments.
    return [`chat${index}`, index, index === 59 ? many : [draft('x')]]
  })
  const kept = store(chats)!
  expect([Object.keys(kept.drafts).length, 'chat9' in kept.drafts, 'chat10' in kept.drafts]).toEqual([50, false, true])
  expect(kept.drafts.chat59!.map(({ id }) => id)).toEqual(many.slice(-100).map(({ id }) => id))
})

test('drops what was left longest when there is too much, and stores nothing when the newest alone is too large', () => {
  // Two chats of 600,000 characters are too much together while one fits, so the older goes. One
  // of 1,100,000 does not fit even alone, and the result is null rather than an empty store.
  const large = (size: number) => [draft('x', { code: 'x'.repeat(size) })]
  expect(
    Object.keys(
      store([
        ['old', 1, large(600_000)],
        ['new', 2, large(600_000)],
      ])!.drafts,
    ),
  ).toEqual(['new'])
  expect(store([['huge', 1, large(1_100_000)]])).toBeNull()
})

// Damage costs only the comment it is in: a keeps its sound draft, while b has none left and
// disappears as a chat. A terminal's id found in `language` moves to `terminalId` and leaves
// `language` empty.
test.each([
  ['an older version', { drafts: { a: [draft('x')] }, touchedAt: { a: 1 } }, 1, {}],
  ['anything else', 'broken', 2, {}],
  ['damaged comments', { drafts: { a: [draft('x'), { id: 'y' }], b: [{}] }, touchedAt: { a: 1, b: 2 } }, 2, { a: [draft('x')] }],
  [
    "a terminal's id in its old place",
    { drafts: { a: [draft('x', { source: 'terminal', language: 't1' })] }, touchedAt: {} },
    2,
    { a: [draft('x', { source: 'terminal', language: '', terminalId: 't1' })] },
  ],
])('reads %s', (_name, stored, version, expected) => {
  const { drafts, touchedAt } = migrateInlineCommentDrafts(stored, version)
  expect(drafts).toEqual(expected)
  // Every chat with a time must still have drafts, so the time of b has to go as well. The reverse
  // is not asked: the terminal's chat has drafts but no time.
  expect(Object.keys(drafts)).toEqual(expect.arrayContaining(Object.keys(touchedAt)))
})
