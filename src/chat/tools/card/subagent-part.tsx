import { useCallback } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { opencodeClient } from '../../../runtime/opencode/client'
import type { MessageRecord } from '../../../runtime/opencode/records'
import { findSubagentRun, hasUserStoppedSubagent } from '../../../runtime/opencode/tool-calls/background-reports'
import { getBackgroundSubagentSessionId, getSubagentDescription } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'
import { isSameContent } from '../../../sync/same-content'
import { useSessionStatusStore } from '../../../sync/activity/session-status-store'
import { useSessionMessagesSelector } from '../../../sync/sync-hooks'
import { applySubagentRunOverlay, type SubagentRunState, withStoppedNotice } from './background-overlays'
import type { ToolPartHeader, ToolPartViewProps } from './card-props'
import { useSubagentChildSessionId } from './subagent-session'
import { ToolPartCard } from './tool-part-card'
import { useStopControl } from './use-stop-control'

export function SubagentToolPart(props: ToolPartViewProps) {
  const { part } = props
  const { sessionID, state } = part
  const { t } = useI18n()
  const directory = useChatDirectory()
  const childSessionID = useSubagentChildSessionId(part, directory)
  const backgroundID = getBackgroundSubagentSessionId(part)

  const findEnd = useCallback(
    (messages: readonly MessageRecord[]) => ({
      run: backgroundID ? findSubagentRun(messages, backgroundID) : undefined,
      wasStopped: childSessionID !== undefined && hasUserStoppedSubagent(messages, childSessionID),
    }),
    [backgroundID, childSessionID],
  )
  const hasReports = backgroundID !== undefined || state.status === 'error'
  const { run, wasStopped } = useSessionMessagesSelector(hasReports ? sessionID : undefined, directory, findEnd, isSameContent)
  const isActive = useSessionStatusStore(({ activeSessionIds }) => backgroundID !== undefined && activeSessionIds.has(backgroundID))

  const ofBackground: SubagentRunState =
    run && run.state !== 'running' ? { kind: 'finished', run } : { kind: isActive ? 'running' : 'unknown' }
  const overlay = backgroundID ? ofBackground : undefined
  const isRunning = overlay ? overlay.kind === 'running' : state.status === 'running'
  const stop = useStopControl(
    'subagent',
    isRunning && childSessionID
      ? () => opencodeClient.stopSubagent({ sessionID, directory, childSessionID, description: getSubagentDescription(state.input) })
      : undefined,
  )

  const isStopped = overlay ? run?.state === 'cancelled' : wasStopped
  const header: ToolPartHeader = {
    label: isStopped ? 'stopped' : overlay?.kind === 'running' ? 'background' : undefined,
    durationUnknown: overlay?.kind === 'unknown',
    stop,
  }
  const inFront = wasStopped ? withStoppedNotice(part, t('chat.toolPart.background.stoppedNotice')) : part
  return (
    <ToolPartCard
      {...props}
      part={overlay ? applySubagentRunOverlay(part, overlay) : inFront}
      header={header}
      subagentSessionId={childSessionID}
    />
  )
}
