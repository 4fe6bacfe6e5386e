import { create } from 'zustand'
import type { WorktreeDiffStat } from '../../contract/git-worktrees'
import { summarizeMarkdown } from '../../lib/markdown-summary'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { SessionRecord } from '../../runtime/opencode/records'
import { readFinalReply } from './final-reply'
import { readOwnChanges } from './own-changes'

export type MemberSummary = {
  /** The turn that the summary tells of. */
  seed: string
  reply: 'loading' | 'unavailable' | { /** How it begins. */ text: string; error?: string; hasGoneOn?: true }
  /** In milliseconds, of all its turns. */
  workTime?: number
  /** Null: it has no worktree of its own. */
  diff: 'loading' | 'unavailable' | WorktreeDiffStat
}

/** By session: what each has come to. An overview that is opened again shows them at once. */
export const useMemberSummaries = create<Readonly<Record<string, MemberSummary>>>()(() => ({}))

registerRuntimeReset('caches', () => useMemberSummaries.setState({}, true))

const seedOf = ({ time, directory, revert }: SessionRecord) => [time.idle ?? 0, directory, revert?.messageID].join(' ')

/** The last turn of the session has ended without a word. */
export function isKnownSilent(session: SessionRecord, summary: MemberSummary | undefined): boolean {
  return summary?.seed === seedOf(session) && typeof summary.reply === 'object' && summary.reply.text === ''
}

/** Reads it again once there is something new to read. */
export function refreshMemberSummary(session: SessionRecord): void {
  const { id } = session
  const seed = seedOf(session)
  const held = useMemberSummaries.getState()[id]
  if (held?.seed === seed) return
  const reply = typeof held?.reply === 'object' && held.reply.text ? held.reply : 'loading'
  useMemberSummaries.setState({ [id]: { reply, diff: held?.diff ?? 'loading', workTime: held?.workTime, seed } })
  readFinalReply(session).then(
    ({ text, error, hasGoneOn, workTime }) => change(session, { reply: { text: summarizeMarkdown(text), error, hasGoneOn }, workTime }),
    () => change(session, { reply: 'unavailable' }),
  )
  readChanges(session)
}

/** Also later: its folder may have changed, or be gone, without a word from the session. */
export function readChanges(session: SessionRecord): void {
  readOwnChanges(session).then(
    (diff) => change(session, { diff }),
    () => change(session, { diff: 'unavailable' }),
  )
}

function change(session: SessionRecord, fields: Partial<MemberSummary>): void {
  const current = useMemberSummaries.getState()[session.id]
  if (current?.seed === seedOf(session)) useMemberSummaries.setState({ [session.id]: { ...current, ...fields } })
}
