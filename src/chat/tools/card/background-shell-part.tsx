/*
 * Draws the card of a shell command that goes on after its call has answered. How the shell ended
 * is read from the messages of the session, whether it still runs from the store of background
 * shells, and what it has written so far from a hook of its own. These are folded into one state,
 * which is laid over the part before the shared card draws it. A completion found in the messages
 * outranks the store, so an entry left there cannot make an ended shell look alive.
 */
import { useCallback } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { opencodeClient } from '../../../runtime/opencode/client'
import type { MessageRecord } from '../../../runtime/opencode/records'
import { findShellCompletion, findShellStop } from '../../../runtime/opencode/tool-calls/background-reports'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'
import { useBackgroundShellsStore } from '../../../sync/activity/background-shells-store'
import { isSameContent } from '../../../sync/same-content'
import { useSessionMessagesSelector } from '../../../sync/sync-hooks'
import { applyBackgroundShellOverlay, type BackgroundShellState } from './background-overlays'
import { useBackgroundShellOutput } from './background-shell-output'
import type { ToolPartViewProps } from './card-props'
import { ToolPartCard } from './tool-part-card'
import { useStopControl } from './use-stop-control'

export function BackgroundShellToolPart({ shellID, ...props }: ToolPartViewProps & { shellID: string }) {
  const { part, isExpanded } = props
  const { sessionID } = part
  const { t } = useI18n()
  const sessionDirectory = useChatDirectory()
  // Builds a new object on each call, so the selector is handed isSameContent to compare by
  // content and not by identity.
  const findEnd = useCallback(
    (messages: readonly MessageRecord[]) => {
      return { completion: findShellCompletion(messages, shellID), stopped: findShellStop(messages, shellID) }
    },
    [shellID],
  )
  const { completion, stopped } = useSessionMessagesSelector(sessionID, sessionDirectory, findEnd, isSameContent)
  const running = useBackgroundShellsStore(({ byId }) => {
    const shell = completion ? undefined : byId.get(shellID)
    // In a copy of its session it is not there to be stopped: the agent of the original would take that for a failure.
    return shell?.sessionID === sessionID ? shell : undefined
  })
  const output = useBackgroundShellOutput(shellID, running?.directory, isExpanded)
  const stop = useStopControl(
    'background',
    running &&
      (() => {
        const shells = [{ shellID, shellDirectory: running.directory, command: running.command }]
        return opencodeClient.stopBackgroundShells({ sessionID, sessionDirectory, shells })
      }),
  )

  function readState(): BackgroundShellState {
    // The order decides. A shell still in the store counts as running even if a stop was reported.
    // After a stop, a completion with status 'exited' falls through to 'finished', while 'killed'
    // or no completion gives 'stopped'.
    if (running) return { kind: 'running', output }
    // It may have ended by itself when stopping it had failed.
    if (stopped && (!completion || completion.status === 'killed')) {
      const notice = t('chat.toolPart.background.stoppedNotice')
      // With || an empty completion output also falls back to the live one. The trimming leaves
      // exactly one blank line before the notice: "a\n" becomes "a", a blank line, then the
      // notice.
      const written = (completion?.output || output).trimEnd()
      return { kind: 'stopped', endedAt: completion?.endedAt ?? stopped.stoppedAt, output: written ? `${written}\n\n${notice}` : notice }
    }
    return completion ? { kind: 'finished', completion } : { kind: 'unknown' }
  }
  const overlay = readState()
  const label = overlay.kind === 'stopped' ? 'stopped' : 'background'
  return (
    <ToolPartCard
      {...props}
      part={applyBackgroundShellOverlay(part, overlay, t)}
      header={{ label, durationUnknown: overlay.kind === 'unknown', stop }}
    />
  )
}
