/*
 * Draws the card of a subagent's call, whether the subagent works in the background or the call
 * waits for it. A background call gets an overlay made from its reported run and the activity of
 * its session; a waiting call keeps its own state, adjusted if the user stopped it or if this is a
 * copy of the session. The same findings settle the label, the duration and whether a stop is
 * offered.
 */
import { useCallback } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { opencodeClient } from '../../../runtime/opencode/client'
import type { MessageRecord } from '../../../runtime/opencode/records'
import { findSubagentRun, hasUserStoppedSubagent } from '../../../runtime/opencode/tool-calls/background-reports'
import { getBackgroundSubagentSessionId, getSubagentDescription } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'
import { isSameContent } from '../../../sync/same-content'
import { useSessionStatusStore } from '../../../sync/activity/session-status-store'
import { useSessionMessagesSelector, useSessionRecordSelector } from '../../../sync/sync-hooks'
import { applySubagentRunOverlay, type SubagentRunState, withoutRunning, withStoppedNotice } from './background-overlays'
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
  // Reports are looked for only where they can matter: for a background call, or for a failed one
  // that the user may have stopped. Otherwise undefined takes the place of the session.
  const hasReports = backgroundID !== undefined || state.status === 'error'
  const { run, wasStopped } = useSessionMessagesSelector(hasReports ? sessionID : undefined, directory, findEnd, isSameContent)
  const isActive = useSessionStatusStore(({ activeSessionIds }) => backgroundID !== undefined && activeSessionIds.has(backgroundID))
  // A copy of the session shows the same call, but the subagent works for the original.
  const parentID = useSessionRecordSelector(childSessionID, directory, (session) => session?.parentID)
  // An unknown parent counts as own, so a call whose child session is not found or loaded yet
  // still shows as running.
  const isOwn = parentID === undefined || parentID === sessionID

  // A report that the run has ended outranks the activity store. With no report, or one that says
  // 'running', the session must be active and belong here; otherwise the state is 'unknown' and no
  // duration is shown.
  const ofBackground: SubagentRunState =
    run && run.state !== 'running' ? { kind: 'finished', run } : { kind: isActive && isOwn ? 'running' : 'unknown' }
  const overlay = backgroundID ? ofBackground : undefined
  const isRunning = overlay ? overlay.kind === 'running' : state.status === 'running' && isOwn
  const stop = useStopControl(
    'subagent',
    isRunning && childSessionID
      ? () => opencodeClient.stopSubagent({ sessionID, directory, childSessionID, description: getSubagentDescription(state.input) })
      : undefined,
  )

  // A background run says itself that it was cancelled; a waiting call relies on the stop found in
  // the messages.
  const isStopped = overlay ? run?.state === 'cancelled' : wasStopped
  const header: ToolPartHeader = {
    label: isStopped ? 'stopped' : overlay?.kind === 'running' ? 'background' : undefined,
    durationUnknown: overlay ? overlay.kind === 'unknown' : state.status === 'running' && !isOwn,
    stop,
  }
  // Used only without an overlay. A stop is checked first, so its notice also shows in a copy,
  // where a call would otherwise just lose its running state.
  const inFront = wasStopped ? withStoppedNotice(part, t('chat.toolPart.background.stoppedNotice')) : isOwn ? part : withoutRunning(part)
  return (
    <ToolPartCard
      {...props}
      part={overlay ? applySubagentRunOverlay(part, overlay) : inFront}
      header={header}
      subagentSessionId={childSessionID}
    />
  )
}
