/*
 * Draws the rows on the session itself: its activity, its plan, linked items, registered extra
 * rows and the cost. Activity and cost both start from the session family, whose first member is
 * the session and whose others are its subagents at any depth. The plan is read from the messages
 * instead, backwards from the newest. Each row has its own subscriptions and can leave itself out
 * without touching the others.
 */
import { useAwayStore } from '../../config/opencode/away-store'
import { useI18n } from '../../i18n/i18n-provider'
import type { MessageRecord } from '../../runtime/opencode/records'
import { readTasks } from '../../runtime/opencode/tool-calls/tool-call-summary'
import { readMorvalenMetadata } from '../../sync/morvalen-metadata'
import { sessionStatusRows } from '../../shell/chat/work-status-parts'
import { useTurnStart } from '../../sync/activity/turn-activity-store'
import type { ChildStoreState } from '../../sync/directories/child-store'
import { isSameContent } from '../../sync/same-content'
import { useSessionMessagesSelector } from '../../sync/sync-hooks'
import { useStatusLine } from '../transcript/status/status-line'
import { type SessionWorkingRecord, useStatusRowState } from '../transcript/status/status-row-state'
import { formatCost } from './figures'
import { RunningTime, WorkStatusNote, WorkStatusRow, WorkStatusSection, WorkStatusText } from '../../kit/panels/panel-parts'
import { LinkedItemRows } from './linked-items'
import { runLooks } from './run-looks'
import type { SectionProps } from './section-props'
import { sumCost, useIsFamilyComplete, useSessionFamily } from './session-family'
import { findRunState, useActivity } from './subagents'

/** What the agent is doing, how far it is, and what that cost. */
export function SessionSection(props: SectionProps) {
  const { t } = useI18n()
  // Registered rows get the same props as the built-in ones and stand between the linked items and
  // the cost.
  const entered = sessionStatusRows.useEntries()
  return (
    <WorkStatusSection title={t('chat.workStatus.section.session')}>
      <ActivityRow {...props} />
      <PlanRow {...props} />
      <LinkedItemRows {...props} />
      {entered.map(({ id, part: Row }) => (
        <Row key={id} {...props} />
      ))}
      <CostRow {...props} />
    </WorkStatusSection>
  )
}

function ActivityRow({ sessionId }: SectionProps) {
  const { t } = useI18n()
  const working = useStatusRowState()
  const startedAt = useTurnStart(sessionId)
  const family = useSessionFamily(sessionId)
  // The whole family goes in, so a subagent's open permission request gives needsPermission here
  // as well. An empty family gives 'unknown', which is why family[0] is read only after 'done'.
  const found = findRunState(family, useActivity())
  // The end of a turn says nothing of the goal, whose own row stands below.
  const state = found === 'done' && readMorvalenMetadata(family[0]).goal ? 'unknown' : found
  const isAway = useAwayStore((state) => state.isAway)
  // Stands after all the hooks, since React needs the same hooks in the same order in each render.
  if (isAway) return null
  // A working status row goes before the found state: with a subagent's request open, the icon is
  // still that of 'working' and the label is the live status line. The found state counts only
  // when there is no such row.
  const { icon, tone } = runLooks[working ? 'working' : state]
  return (
    <WorkStatusRow
      icon={icon}
      iconTone={tone}
      label={working ? <StatusLine working={working} /> : t(`chat.workStatus.run.${state}`)}
      value={working && startedAt !== undefined && <RunningTime since={startedAt} />}
    />
  )
}

/**
 * A component of its own, so that useStatusLine runs only while there is a working record; a hook
 * cannot be called conditionally inside ActivityRow.
 */
function StatusLine({ working }: { working: SessionWorkingRecord }) {
  // Which model it is stands below the message field.
  return useStatusLine({ ...working, modelName: undefined })
}

/** The plan that the agent last wrote down in the turn that runs, or in the last one. */
function findPlan(messages: readonly MessageRecord[], state: ChildStoreState | undefined) {
  for (const { id, role } of messages.toReversed()) {
    // A user message begins the turn, so a plan from before it is not shown.
    if (role === 'user') return null
    for (const part of state?.part[id]?.toReversed() ?? []) {
      const tasks = part.type === 'tool' ? readTasks(part.state.input)?.filter(({ status }) => status !== 'cancelled') : null
      // A list that is empty or has only cancelled tasks is passed over, and an earlier one of the
      // same turn may still be found.
      if (!tasks?.length) continue
      const done = tasks.filter(({ status }) => status === 'completed').length
      // One completed, one in progress, one pending and one cancelled task give done 1 and count
      // 3, with the text of the second as current. Without a task in progress, current is
      // undefined and the row falls back to its general label.
      return { done, count: tasks.length, current: tasks.find(({ status }) => status === 'in_progress')?.content }
    }
  }
  return null
}

function PlanRow({ sessionId, directory }: SectionProps) {
  const { t } = useI18n()
  // findPlan builds a new object on each call, so results are compared by content rather than by
  // identity.
  const plan = useSessionMessagesSelector(sessionId, directory, findPlan, isSameContent, true)
  if (!plan) return null
  const { done, count, current } = plan
  return (
    <WorkStatusRow
      icon="list-check-2"
      label={current ?? t('chat.workStatus.plan.label')}
      tooltip={current}
      value={<WorkStatusText tone="muted">{t('chat.workStatus.plan.progress', { done, count })}</WorkStatusText>}
    />
  )
}

function CostRow({ sessionId }: SectionProps) {
  const { t } = useI18n()
  const family = useSessionFamily(sessionId)
  const isComplete = useIsFamilyComplete()
  // Zero stands for "not known yet" until all sessions are listed, and the tooltip then says so.
  const total = isComplete ? sumCost(family) : 0
  // With 0.30 for the session and 0.12 for its subagents, the total is 0.42 and the note splits it
  // into those two. While the total counts as 0 it is not above the session's own cost, and the
  // note holds only a blank that keeps its height.
  const own = family[0]?.cost ?? 0
  return (
    <>
      <WorkStatusRow
        icon="money-dollar-circle"
        label={t('chat.workStatus.cost.label')}
        value={formatCost(total)}
        tooltip={total > 0 ? undefined : t('chat.workStatus.cost.unknown')}
      />
      {/* It has its line from the first subagent on, so that their rows below keep their places. */}
      {family.length > 1 && (
        <WorkStatusNote>
          {total > own ? t('chat.workStatus.cost.breakdown', { session: formatCost(own), subagents: formatCost(total - own) }) : '\u00a0'}
        </WorkStatusNote>
      )}
    </>
  )
}
