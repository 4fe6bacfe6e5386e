/*
 * Pins down which source wins when the folder of a chat is chosen. Every source starts out filled
 * with a different folder, so the result names the source it came from. Each case then empties or
 * changes the stronger sources until the expected one is left.
 */
import { expect, test } from 'vitest'
import { type ChatDirectorySources, resolveChatDirectory } from './chat-directory'
import type { WorktreeAttachment } from '../worktrees/worktree-attachment-store'

const attachment = { cwd: '/tree', worktreeStatus: 'ready' } as WorktreeAttachment
/**
 * The empty bootstrapPendingDirectory lets "/chosen" win; a case that fills it puts the pending
 * worktree first.
 */
const draft = {
  open: true,
  target: 'chat' as const,
  directoryOverride: '/chosen',
  bootstrapPendingDirectory: '',
  preparedChatDirectory: '/chats/new',
}
/**
 * Without a session id the session's folders are ignored, although they stay filled. The draft is
 * merged here because the test itself merges only the top level, where a partial draft would
 * replace the whole one.
 */
const drafting = (changes: object) => ({ currentSessionId: null, newSessionDraft: { ...draft, ...changes } })
const all: ChatDirectorySources = {
  currentSessionId: 's',
  currentSessionDirectory: '/record',
  worktreeAttachment: attachment,
  worktreePath: '/metadata',
  newSessionDraft: draft,
  fallbackDirectory: '/window',
  chatsRoot: '/chats',
}

// A session with no folder in any of its three sources falls through to the open draft, hence
// "/chosen". A chat draft without any folder gives undefined and not "/window", so that a new chat
// isn't shown files of an unrelated folder.
test.each<[string, Partial<ChatDirectorySources>, string | undefined]>([
  ['the record of the session, also when it has left its worktree', {}, '/record'],
  ['the worktree of a session without a record', { currentSessionDirectory: null }, '/tree'],
  [
    'a worktree that is not ready',
    { currentSessionDirectory: null, worktreeAttachment: { ...attachment, worktreeStatus: 'pending' } },
    '/metadata',
  ],
  ['a session that nobody knows', { worktreeAttachment: undefined, worktreePath: '', currentSessionDirectory: null }, '/chosen'],
  ['a worktree that is being made for a draft', drafting({ bootstrapPendingDirectory: '/new' }), '/new'],
  ['the folder of a new chat', drafting({ directoryOverride: null }), '/chats/new'],
  [
    'a new chat of which nothing is known',
    { ...drafting({ directoryOverride: null, preparedChatDirectory: null }), chatsRoot: null },
    undefined,
  ],
  ['a closed draft', drafting({ open: false }), '/window'],
])('the chat works in the folder of %s', (_source, changes, expected) => {
  expect(resolveChatDirectory({ ...all, ...changes })).toBe(expected)
})
