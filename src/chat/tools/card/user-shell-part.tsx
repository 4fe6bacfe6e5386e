import { opencodeClient } from '../../../runtime/opencode/client'
import type { SessionRecord, ToolPart } from '../../../runtime/opencode/records'
import { metadataOf } from '../../../runtime/opencode/tool-calls/tool-call-readers'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'
import { useBackgroundShellsStore } from '../../../sync/activity/background-shells-store'
import { useSessionRecordSelector } from '../../../sync/sync-hooks'
import { withoutRunning } from './background-overlays'
import { useBackgroundShellOutput } from './background-shell-output'
import type { ToolPartHeader, ToolPartViewProps } from './card-props'
import { ToolPartCard } from './tool-part-card'
import { useStopControl } from './use-stop-control'

const suffix = ':shell'

/** A command that the user ran in the chat is no tool call, but shows as one. Its part has an id of this form. */
export function userShellPartId(messageId: string): string {
  return messageId + suffix
}

export function isUserShellPart({ id, messageID }: ToolPart): boolean {
  return id === userShellPartId(messageID)
}

const selectCreation = (session: SessionRecord | undefined) => session?.time.created

/** The message of a command holds the output only once the command has ended, and it may never end by itself. */
export function UserShellToolPart(props: ToolPartViewProps) {
  const { part, isExpanded } = props
  const { callID, state } = part
  const directory = useChatDirectory()
  // A copy of the session shows the same command, which is the original's. Once that has ended, nobody tells whose it was.
  const owner = useBackgroundShellsStore(({ sessionIds }) => sessionIds.get(callID))
  const begunAt = useSessionRecordSelector(part.sessionID, directory, selectCreation) ?? 0
  const isOwn = owner ? owner === part.sessionID : state.status === 'running' && state.time.start >= begunAt
  const isRunning = state.status === 'running' && isOwn
  const output = useBackgroundShellOutput(callID, directory, isRunning && isExpanded)
  const stop = useStopControl('background', isRunning ? () => opencodeClient.stopShell(callID, directory) : undefined)
  const wasStopped = metadataOf(part)?.shellStatus === 'killed'
  const header: ToolPartHeader = {
    isSearched: true,
    durationUnknown: state.status === 'running' && !isOwn,
    stop,
    label: wasStopped ? 'stopped' : undefined,
  }
  const ended = wasStopped ? asEnded(part) : withoutRunning(part)
  return <ToolPartCard {...props} part={isRunning ? withOutput(part, output) : ended} header={header} />
}

function withOutput(part: ToolPart, output: string): ToolPart {
  return output ? { ...part, state: { ...part.state, metadata: { ...metadataOf(part), output } } as ToolPart['state'] } : part
}

/** Whoever ends a command wants no error for it. */
function asEnded(part: ToolPart): ToolPart {
  if (part.state.status !== 'error') return part
  const { input, output = '', time } = part.state
  return { ...part, state: { status: 'completed', input, output, time } }
}
