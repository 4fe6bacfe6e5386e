/*
 * Lists the direct subagents of a session with state, running time and cost, and opens one on a
 * click. The rows come from listSubagents, which takes the session family and the activity of all
 * sessions and sorts those that wait for the user to the top. The section draws nothing without
 * subagents, and unfolds itself when their number rises from zero.
 */
import { useEffect, useRef } from 'react'
import { useConfigStore } from '../../config/config-store'
import { getModelDisplayName } from '../../config/models/model-labels'
import { useI18n } from '../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../runtime/platform'
import { setCurrentSession } from '../../sessions/current-session'
import { getChatDirectory } from '../../sessions/directories/chat-directory'
import { chatTabInput } from '../../shell/context-panel/context-panel-tabs'
import { useUIStore } from '../../shell/ui-store'
import { hideFloatingWorkStatus } from '../../shell/work-status-view'
import { useTurnStart } from '../../sync/activity/turn-activity-store'
import { formatCost } from './figures'
import { CollapsibleWorkStatusSection, RunningTime, WorkStatusRow, WorkStatusText } from '../../kit/panels/panel-parts'
import { runLooks } from './run-looks'
import type { SectionProps } from './section-props'
import { useIsFamilyComplete, useSessionFamily } from './session-family'
import { listSubagents, type Subagent, useActivity } from './subagents'

/**
 * Names both the section and its expanded state in the UI store; the two must agree for the
 * unfolding below to reach this section.
 */
const id = 'subagents'

export function SubagentsSection({ sessionId }: SectionProps) {
  const { t } = useI18n()
  // Deeper subagents get no row of their own, but count in the state and cost of the direct one
  // above them.
  const subagents = listSubagents(useSessionFamily(sessionId), useActivity())
  // Must run before the early return: it has to see the count of zero to notice the first
  // subagent.
  useOpenWithFirst(subagents.length)
  if (subagents.length === 0) return null
  // One at work out of three gives "1/3", none gives just 3. A subagent that waits for an answer
  // has another state and is not counted as working.
  const working = subagents.filter(({ state }) => state === 'working').length
  return (
    <CollapsibleWorkStatusSection
      id={id}
      icon="ai-agent"
      isOpenAtFirst
      title={t('chat.workStatus.section.subagents')}
      summary={working > 0 ? `${working}/${subagents.length}` : subagents.length}
    >
      <div className="max-h-56 overflow-y-auto">
        {subagents.map((subagent) => (
          <SubagentRow key={subagent.session.id} {...subagent} />
        ))}
      </div>
    </CollapsibleWorkStatusSection>
  )
}

/** The first one that is started shows, also to somebody who had closed the section. */
function useOpenWithFirst(count: number): void {
  // Starts with the count at mounting, so a section that is mounted with two subagents stays as
  // the user left it. Going from 0 to 1 unfolds it, going from 1 to 2 does not.
  const lastCount = useRef(count)
  useEffect(() => {
    if (lastCount.current === 0 && count > 0) useUIStore.getState().setWorkStatusSectionExpanded(id, true)
    // Has to come after the comparison, which needs the count of the previous run.
    lastCount.current = count
  }, [count])
}

function SubagentRow({ session, state, cost }: Subagent) {
  const { t } = useI18n()
  const provider = useConfigStore(({ providers }) => providers.find((candidate) => candidate.id === session.model?.providerID))
  const isComplete = useIsFamilyComplete()
  // Used only once the session has a time.idle, that is for later runs; if it is undefined then,
  // the row shows no running time.
  const heardAt = useTurnStart(session.id)
  // A subagent's first run began when its session was made, whenever this window heard of it.
  const startedAt = session.time.idle === undefined ? session.time.created : heardAt
  // A title of nothing but spaces is trimmed to an empty string, for which || takes the fallback.
  const name = session.title.trim() || t('chat.workStatus.subagent.untitled')
  const { icon, tone } = runLooks[state]
  const stateText = t(`chat.workStatus.run.${state}`)
  // Both kinds of waiting share one text in the row; the tooltip and the action label tell them
  // apart through stateText.
  const waits = state === 'needsPermission' || state === 'askedQuestion'
  return (
    <WorkStatusRow
      icon={icon}
      iconTone={tone}
      label={name}
      value={
        <>
          {waits && <WorkStatusText tone="warning">{t('sessions.sidebar.session.status.asking')}</WorkStatusText>}
          {state === 'working' && startedAt !== undefined && <RunningTime since={startedAt} />}
          {isComplete && cost > 0 && <WorkStatusText tone="muted">{formatCost(cost)}</WorkStatusText>}
        </>
      }
      tooltip={[name, stateText, getModelDisplayName(provider, session.model?.id)].filter(Boolean).join(' · ')}
      onClick={() => openSubagent(session.id, session.directory, name)}
      actionLabel={`${t('chat.workStatus.action.openSubagent', { name })}. ${stateText}`}
    />
  )
}

/** Beside the chat where there is room for that, else in its place. */
function openSubagent(sessionId: string, directory: string, label: string): void {
  const { isMobile, openContextPanelTab } = useUIStore.getState()
  // The folder of the chat on screen, whose panel gets the tab. The subagent's own folder may be
  // another one and travels along as targetDirectory.
  const panelDirectory = getChatDirectory()
  hideFloatingWorkStatus()
  // On a phone, in VS Code or without a chat folder the subagent becomes the current session;
  // otherwise the chat stays and the subagent opens read-only in a tab.
  if (isMobile || isVSCodeWebView() || !panelDirectory) return setCurrentSession(sessionId, directory)
  openContextPanelTab(panelDirectory, { ...chatTabInput(sessionId), label, targetDirectory: directory, readOnly: true })
}
