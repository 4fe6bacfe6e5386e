/*
 * Picks the drawing for messages that report an event. Compactions and shell commands are known by
 * their role; anything else is offered to the reader for subagent runs and then to the one for
 * session reports. A message that none of them recognizes gives no row at all. Shell commands and
 * subagent runs are first converted to tool parts and share the row of real tool calls.
 */
import { memo, type ReactNode } from 'react'
import type { MessageRecord } from '../../../runtime/opencode/records'
import { readSubagentRun, type SubagentRun } from '../../../runtime/opencode/tool-calls/background-reports'
import { useAppSurface } from '../../../sessions/chat-scope'
import { parseSyntheticSessionMessage } from '../../../sessions/metadata/synthetic-session-report'
import { useSessionRecord } from '../../../sync/sync-hooks'
import { mergeClassNames } from '../../../ui/class-names'
import { isMessageLinkId } from '../../transcript/reveal-message'
import { useBranchActions } from '../actions/branch-actions'
import { MessageActionRow, shownOnHoverClasses } from '../actions/message-actions'
import { ToolRow } from '../assistant/tool-row'
import { MessageColumnWrapper } from '../message-column'
import { useAlwaysShowActions } from '../use-always-show-actions'
import { CompactionRow } from './compaction-row'
import { DispatchedSessionCard } from './dispatched-session-card'
import { shellMessageToToolPart, subagentRunToToolPart } from './run-tool-parts'

/** A message that is neither prompt nor answer, and tells of something that happened. */
export const SpecialMessageRow = memo(function SpecialMessageRow({ message }: { message: MessageRecord }) {
  // Called as a function and not drawn as a component: its null has to be visible here, so that an
  // unknown message leaves no empty, padded column. For the same reason it must not use hooks, as
  // its branches return early.
  const content = drawContent(message)
  return content && <MessageColumnWrapper className="group/message py-1">{content}</MessageColumnWrapper>
})

function drawContent(message: MessageRecord): ReactNode {
  if (message.role === 'compaction') return <CompactionRow message={message} />
  if (message.role === 'shell') return <ToolRow part={shellMessageToToolPart(message)} />
  // The order decides when both readers would accept a message; the Markdown export asks them in
  // the same order.
  const run = readSubagentRun(message)
  if (run) return <SubagentRunRow message={message} run={run} />
  const result = parseSyntheticSessionMessage(message)
  return result && <DispatchedSessionCard messageId={message.id} result={result} />
}

/**
 * A component of its own because it needs hooks, which the function above can't call.
 */
function SubagentRunRow({ message, run }: { message: MessageRecord; run: SubagentRun }) {
  const actions = useBranchActions(message)
  const surface = useAppSurface()
  const alwaysShowActions = useAlwaysShowActions()
  // The run began when its child session was created. If that session's record isn't at hand, the
  // message's own time is used, and a finished run then shows no duration.
  const start = useSessionRecord(run.childSessionID)?.time.created ?? message.time.created
  // The actions are left out in a peek and for messages whose id can't be linked to. `toReversed`
  // makes a copy, so the array from the hook keeps its order.
  return (
    <>
      <ToolRow part={subagentRunToToolPart(message, run, start)} />
      {surface !== 'peek' && isMessageLinkId(message.id) && (
        <div data-message-actions="true" className={mergeClassNames('-ms-1.5 w-fit', !alwaysShowActions && shownOnHoverClasses)}>
          <MessageActionRow actions={actions.toReversed()} />
        </div>
      )}
    </>
  )
}
