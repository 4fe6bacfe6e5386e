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
  const change = (fields: Partial<MemberSummary>) => {
    const current = useMemberSummaries.getState()[id]
    if (current?.seed === seed) useMemberSummaries.setState({ [id]: { ...current, ...fields } })
  }
  const reply = typeof held?.reply === 'object' && held.reply.text ? held.reply : 'loading'
  useMemberSummaries.setState({ [id]: { reply, diff: held?.diff ?? 'loading', workTime: held?.workTime, seed } })
  readFinalReply(session).then(
    ({ text, error, hasGoneOn, workTime }) => change({ reply: { text: summarizeMarkdown(text), error, hasGoneOn }, workTime }),
    () => change({ reply: 'unavailable' }),
  )
  readOwnChanges(session).then(
    (diff) => change({ diff }),
    () => change({ diff: 'unavailable' }),
  )
}
