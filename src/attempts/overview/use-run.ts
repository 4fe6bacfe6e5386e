/*
 * Puts together what the comparison page shows of one run. Sessions that stand come from the run
 * index and get a status, family and summary; those still to be made come from messages in the
 * outbox. Both are joined in one memoised value, and an effect then asks for fresh summaries of
 * the attempts that are not working.
 */
import { useEffect, useMemo, useState } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { MultirunMetadata } from '../../contract/sessions'
import { type OutgoingMessage, useOutbox } from '../../chat/outbox/outbox'
import { listFamily } from '../../chat/work-status/session-family'
import { useActivity } from '../../chat/work-status/subagents'
import type { SessionRecord } from '../../runtime/opencode/records'
import { type MultiRunGroup, type MultiRunMember, useMultiRunIndex } from '../../sessions/attempts/run-index'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { findMemberStatus, type RunMemberStatus } from './member-status'
import { isKnownSilent, type MemberSummary, refreshMemberSummary, useMemberSummaries } from './member-summaries'

/** An attempt whose session is still to be made. */
export type StartingLane = { id: string; membership: MultirunMetadata; canCallOff: boolean }

export type ShownMember = MultiRunMember & { status: RunMemberStatus; family: readonly SessionRecord[]; summary: MemberSummary | undefined }

export type ShownRun = {
  /** Undefined until the first session stands, and when none is left. */
  group: MultiRunGroup | undefined
  lanes: readonly ShownMember[]
  fusions: readonly ShownMember[]
  starting: readonly StartingLane[]
}

/**
 * The empty array lets flatMap drop messages that belong to no run. A start can be called off only
 * while its message is waiting.
 */
const readStarting = ({ id, draft, state }: OutgoingMessage): StartingLane | [] => {
  return draft?.metadata?.multirun ? { id, membership: draft.metadata.multirun, canCallOff: state === 'waiting' } : []
}

/**
 * In milliseconds: how long an id counts as beginning after its message has left the outbox.
 */
const startTime = 3000

/**
 * The session named in the draft goes before the one in the target. A message with neither adds
 * nothing.
 */
const listTargets = ({ messages }: { messages: readonly OutgoingMessage[] }) =>
  messages.flatMap(({ draft, target }) => draft?.sessionId ?? target.identity.sessionId ?? [])

/** The sessions that a message is on its way to. One that has arrived counts until the agent has had time to begin. */
function useBeginningIds(): readonly string[] {
  // listTargets builds a new array each time. The shallow comparison keeps equal contents from
  // causing another render.
  const sending = useOutbox(useShallow(listTargets))
  const [recent, setRecent] = useState<readonly string[]>([])
  useEffect(
    () =>
      useOutbox.subscribe((state, before) => {
        const now = listTargets(state)
        // If the targets were a and b and now only b is left, a has gone out and is held for a
        // while longer.
        const left = listTargets(before).filter((id) => !now.includes(id))
        if (left.length === 0) return
        setRecent((held) => [...held, ...left])
        setTimeout(() => setRecent((held) => held.filter((id) => !left.includes(id))), startTime)
      }),
    [],
  )
  return useMemo(() => [...sending, ...recent], [sending, recent])
}

export function useRun(runKey: string): ShownRun {
  const group = useMultiRunIndex().groups.get(runKey)
  const messages = useOutbox(
    useShallow((state) =>
      state.messages.filter(({ draft }) => {
        // Only drafts whose group is of kind 'id' and carries this run's key belong here.
        const { group: ofDraft } = draft?.metadata?.multirun ?? {}
        return ofDraft?.kind === 'id' && ofDraft.id === runKey
      }),
    ),
  )
  const beginningIds = useBeginningIds()
  const sessions = useGlobalSessions((state) => state.entityById)
  const activity = useActivity()
  const summaries = useMemberSummaries()

  const run = useMemo(() => {
    const show = (member: MultiRunMember): ShownMember => {
      const summary = summaries[member.sessionId]
      const family = listFamily(sessions, member.sessionId)
      const status = findMemberStatus(family, activity, !isKnownSilent(member.session, summary))
      // Bridges the gap between sending and the first sign of activity. Other statuses are left
      // alone, so a real one is not covered up.
      const isBeginning = status === 'notStarted' && beginningIds.includes(member.sessionId)
      return { ...member, family, summary, status: isBeginning ? 'working' : status }
    }
    // A message can still be in the outbox when its session already stands. Without this filter
    // the attempt would show up twice.
    const starting = messages.flatMap(readStarting).filter(({ membership }) => !group?.memberIds.some((id) => id === membership.sessionID))
    return { group, lanes: group?.lanes.map(show) ?? [], fusions: group?.fusions.map(show) ?? [], starting }
  }, [group, messages, beginningIds, sessions, activity, summaries])

  useEffect(() => {
    // Working attempts are passed over. When one ends, its new status makes a new run value, and
    // the effect comes back to it.
    for (const { session, status } of [...run.lanes, ...run.fusions]) if (status !== 'working') refreshMemberSummary(session)
  }, [run])
  return run
}

/** The attempt has said something that can be compared, kept or made into one result with others. */
export function isFinished({ status, summary }: ShownMember): boolean {
  return (
    (status === 'finished' || status === 'stopped' || status === 'failed') &&
    typeof summary?.reply === 'object' &&
    summary.reply.text !== ''
  )
}
