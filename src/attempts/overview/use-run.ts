import { useEffect, useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { MultirunMetadata } from '../../contract/sessions'
import { type OutgoingMessage, useOutbox } from '../../chat/outbox/outbox'
import { listFamily } from '../../chat/work-status/session-family'
import { useActivity } from '../../chat/work-status/subagents'
import type { SessionRecord } from '../../runtime/opencode/records'
import { type MultiRunGroup, type MultiRunMember, useMultiRunIndex } from '../../sessions/attempts/run-index'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { findMemberStatus, type RunMemberStatus } from './member-status'
import { type MemberSummary, refreshMemberSummary, useMemberSummaries } from './member-summaries'

/** An attempt whose session is still to be made. */
export type StartingLane = { id: string; membership: MultirunMetadata }

export type ShownMember = MultiRunMember & { status: RunMemberStatus; family: readonly SessionRecord[]; summary: MemberSummary | undefined }

export type ShownRun = {
  /** Undefined until the first session stands, and when none is left. */
  group: MultiRunGroup | undefined
  lanes: readonly ShownMember[]
  fusions: readonly ShownMember[]
  starting: readonly StartingLane[]
}

const readStarting = ({ id, draft }: OutgoingMessage): StartingLane | [] => {
  return draft?.metadata?.multirun ? { id, membership: draft.metadata.multirun } : []
}

export function useRun(runKey: string): ShownRun {
  const group = useMultiRunIndex().groups.get(runKey)
  const messages = useOutbox(useShallow((state) => state.messages.filter(({ draft }) => {
    const { group: ofDraft } = draft?.metadata?.multirun ?? {}
    return ofDraft?.kind === 'id' && ofDraft.id === runKey
  })))
  const sessions = useGlobalSessions((state) => state.entityById)
  const activity = useActivity()
  const summaries = useMemberSummaries()

  const run = useMemo(() => {
    const show = (member: MultiRunMember): ShownMember => {
      const summary = summaries[member.sessionId]
      const family = listFamily(sessions, member.sessionId)
      const hasReply = typeof summary?.reply !== 'object' || summary.reply.text !== ''
      return { ...member, family, summary, status: findMemberStatus(family, activity, hasReply) }
    }
    return { group, lanes: group?.lanes.map(show) ?? [], fusions: group?.fusions.map(show) ?? [], starting: messages.flatMap(readStarting) }
  }, [group, messages, sessions, activity, summaries])

  useEffect(() => {
    for (const { session, status } of [...run.lanes, ...run.fusions]) if (status !== 'working') refreshMemberSummary(session)
  }, [run])
  return run
}

/** It has said something that can be compared, kept or made into one result with others. */
export function isFinished({ status, summary }: ShownMember): boolean {
  return (status === 'finished' || status === 'stopped' || status === 'failed') && typeof summary?.reply === 'object' && summary.reply.text !== ''
}
