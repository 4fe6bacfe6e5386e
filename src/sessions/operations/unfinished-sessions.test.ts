/*
 * Checks isNextSessionWritten for one folder against what each case writes: nothing, a draft text
 * or an open comment. The drafts and the comments store outlive a test, so both are set back to
 * empty after each case.
 */
import { afterEach, expect, test } from 'vitest'
import { draftIdentity, writeDraft } from '../drafts/composer-drafts'
import { openCommentsKey, useOpenCommentsStore } from '../drafts/open-comments-store'
import { isNextSessionWritten } from './unfinished-sessions'

const place = draftIdentity('harbor', '/yard', null)!

function comment(directory: string, text: string): void {
  const begun = { id: 'begun', source: 'file', fileLabel: 'a.ts', startLine: 1, endLine: 1, code: '', language: 'ts' } as const
  // The directory is part of the key, so a comment for /quay is not found when /yard is asked
  // about. 'draft' is the session key that isNextSessionWritten looks under.
  const key = openCommentsKey({ runtimeKey: 'harbor', directory, sessionKey: 'draft' })
  useOpenCommentsStore.setState({ comments: { [key]: [begun] }, texts: { begun: text } })
}

afterEach(() => {
  writeDraft(place, '', [])
  useOpenCommentsStore.setState({ comments: {}, texts: {} })
})

test.each<[string, boolean, () => void]>([
  ['nothing', false, () => {}],
  ['a text that only another window shows', true, () => writeDraft(place, 'Go on', [])],
  ['a half-typed comment', true, () => comment('/yard', 'Why')],
  ['a comment without a word', false, () => comment('/yard', ' ')],
  ['a comment in another folder', false, () => comment('/quay', 'Why')],
])('with %s, the folder’s next session is half written: %s', (_name, expected, write) => {
  write()
  expect(isNextSessionWritten(place)).toBe(expected)
})
