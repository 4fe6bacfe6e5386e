import { useI18n } from '../../i18n/i18n-provider'
import { formatTokenCount } from '../../lib/token-count'
import type { MessageRecord } from '../../runtime/opencode/records'
import { readTasks } from '../../runtime/opencode/tool-calls/tool-call-summary'
import { useTurnStart } from '../../sync/activity/turn-activity-store'
import type { ChildStoreState } from '../../sync/directories/child-store'
import { isSameContent } from '../../sync/same-content'
import { useSessionMessagesSelector } from '../../sync/sync-hooks'
import { useContextUsage } from '../../usage/context/use-context-usage'
import { useStatusLine } from '../transcript/status/status-line'
import { type SessionWorkingRecord, useStatusRowState } from '../transcript/status/status-row-state'
import { formatContextPercent, formatCost, unknownFigure } from './figures'
import { RunningTime, WorkStatusNote, WorkStatusProgressBar, WorkStatusRow, WorkStatusSection, WorkStatusText } from '../../kit/panels/panel-parts'
import { runLooks } from './run-looks'
import { type SectionProps, useSurfaceOpener } from './section-props'
import { sumCost, useIsFamilyComplete, useSessionFamily } from './session-family'
import { findRunState, useActivity } from './subagents'

/** What the agent is doing, how far it is, how full its context is, and what all of that cost. */
export function SessionSection(props: SectionProps) {
  const { t } = useI18n()
  return (
    <WorkStatusSection title={t('chat.workStatus.section.session')}>
      <ActivityRow {...props} />
      <PlanRow {...props} />
      <ContextRow />
      <CostRow {...props} />
    </WorkStatusSection>
  )
}

function ActivityRow({ sessionId }: SectionProps) {
  const { t } = useI18n()
  const working = useStatusRowState()
  const startedAt = useTurnStart(sessionId)
  const state = findRunState(useSessionFamily(sessionId), useActivity())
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

function StatusLine({ working }: { working: SessionWorkingRecord }) {
  // Which model it is stands below the message field.
  return useStatusLine({ ...working, modelName: undefined })
}

/** The plan that the agent last wrote down in the turn that runs, or in the last one. */
function findPlan(messages: readonly MessageRecord[], state: ChildStoreState | undefined) {
  for (const { id, role } of messages.toReversed()) {
    if (role === 'user') return null
    for (const part of state?.part[id]?.toReversed() ?? []) {
      const tasks = part.type === 'tool' ? readTasks(part.state.input)?.filter(({ status }) => status !== 'cancelled') : null
      if (!tasks?.length) continue
      const done = tasks.filter(({ status }) => status === 'completed').length
      return { done, count: tasks.length, current: tasks.find(({ status }) => status === 'in_progress')?.content }
    }
  }
  return null
}

function PlanRow({ sessionId, directory }: SectionProps) {
  const { t } = useI18n()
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

function ContextRow() {
  const { t } = useI18n()
  const context = useContextUsage()
  const open = useSurfaceOpener('context')
  const { usedTokens = null, limit = null } = context ?? {}
  const percent = usedTokens !== null && limit !== null ? (usedTokens / limit) * 100 : null

  const describe = () => {
    if (!context) return t('chat.workStatus.context.unknown')
    if (usedTokens === null) return t('contextUsage.compacted.description')
    const used = { tokens: formatTokenCount(usedTokens) }
    if (limit === null) return t('chat.workStatus.context.usedOfUnknown', used)
    return t('chat.workStatus.context.used', { ...used, limit: formatTokenCount(limit) })
  }
  return (
    <>
      <WorkStatusRow
        icon="donut-chart"
        label={t('chat.workStatus.context.label')}
        value={percent === null ? unknownFigure : formatContextPercent(percent)}
        tooltip={describe()}
        onClick={open}
        actionLabel={t('chat.workStatus.action.openContext')}
      />
      {context && usedTokens === null && <WorkStatusNote>{t('contextUsage.compacted.description')}</WorkStatusNote>}
      {percent !== null && (
        <WorkStatusProgressBar percent={percent} tone={percent >= 79.5 ? 'error' : percent >= 49.5 ? 'warning' : 'success'} />
      )}
    </>
  )
}

function CostRow({ sessionId }: SectionProps) {
  const { t } = useI18n()
  const family = useSessionFamily(sessionId)
  const isComplete = useIsFamilyComplete()
  const total = isComplete ? sumCost(family) : 0
  const own = family[0]?.cost ?? 0
  return (
    <>
      <WorkStatusRow
        icon="money-dollar-circle"
        label={t('chat.workStatus.cost.label')}
        value={formatCost(total)}
        tooltip={total > 0 ? undefined : t('chat.workStatus.cost.unknown')}
      />
      {total > own && (
        <WorkStatusNote>
          {t('chat.workStatus.cost.breakdown', { session: formatCost(own), subagents: formatCost(total - own) })}
        </WorkStatusNote>
      )}
    </>
  )
}
