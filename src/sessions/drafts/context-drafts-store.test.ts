/*
 * Exercises the comment store and the helpers that touch it: one test takes a chat's comments,
 * gives them back and then forgets the session, the other renames a file. Both work on the same
 * store, which is not reset in between, so each test uses directories of its own.
 */
import { expect, test } from 'vitest'
import { getRuntimeKey } from '../../runtime/endpoint'
import { forgetDeletedSession } from '../../sync/forget-session'
import { type ContextDraftTarget, useContextDraftsStore } from './context-drafts-store'
import { moveFileComments } from './move-file-comments'

const store = () => useContextDraftsStore.getState()
const comment = (text: string) => {
  return { source: 'file', fileLabel: 'a.ts', startLine: 1, endLine: 1, code: '', language: '', text } as const
}
const texts = (target: ContextDraftTarget) =>
  store()
    .getDrafts(target)
    .map(({ text }) => text)

test('a prompt takes its comments along, gets them back when it fails, and a deleted session leaves none', () => {
  // The slash at the end matters: the comments are later read through "/project" and must be found
  // under the same key.
  const chat = { directory: '/project/', sessionKey: 's' }
  const next = { directory: '/project', sessionKey: 'draft' }
  store().addDraft(chat, comment('one'))
  store().addDraft(chat, comment('two'))
  store().addDraft(next, comment('other'))
  const taken = store().consumeDrafts(chat)
  expect([taken.length, texts(chat)]).toEqual([2, []])
  store().addDraft(chat, comment('three'))
  store().restoreDrafts(chat, taken)
  // A second restore must not double anything, since drafts are matched by id.
  store().restoreDrafts(chat, taken)
  store().updateDraft(chat, taken[0]!.id, { text: 'first' })
  store().removeDraft(chat, taken[1]!.id)
  expect(texts({ directory: '/project', sessionKey: 's' })).toEqual(['first', 'three'])
  forgetDeletedSession({ runtimeKey: getRuntimeKey(), directory: '/project', sessionId: 's' })
  expect([texts(chat), texts(next)]).toEqual([[], ['other']])
})

test('comments go along with a file that is renamed, and others stay', () => {
  const chat = { directory: '/harbor', sessionKey: 'renaming' }
  store().addDraft(chat, comment('on the file'))
  store().addDraft(chat, { ...comment('on another'), fileLabel: 'b.ts' })
  // It carries the label "a.ts" as well, but its source is not a file, so the rename must leave it
  // alone.
  store().addDraft(chat, { ...comment('on a terminal of this name'), source: 'terminal' })
  moveFileComments((path) => (path === '/harbor/a.ts' ? '/harbor/lib/new.ts' : null))
  expect(
    store()
      .getDrafts(chat)
      .map(({ fileLabel }) => fileLabel),
  ).toEqual(['lib/new.ts', 'b.ts', 'a.ts'])
})
