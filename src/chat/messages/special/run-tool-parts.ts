/*
 * Converts two kinds of message into the part that a tool card takes. A shell message carries its
 * own start, end and exit, from which its state is derived; a subagent's report carries the
 * outcome, while its start has to come from the caller. Both conversions only build new objects
 * and store nothing.
 */
import { translateNow } from '../../../i18n/translate-now'
import type { MessageRecord, ShellMessage, ToolPart, ToolState } from '../../../runtime/opencode/records'
import type { SubagentRun } from '../../../runtime/opencode/tool-calls/background-reports'
import { userShellPartId } from '../../tools/card/user-shell-part'

// Commands that the user ran and reports of subagents are no tool calls, but the same cards show them best.

export function shellMessageToToolPart(message: ShellMessage): ToolPart {
  // One message makes one part, so the message's id serves both as the owner and as the source of
  // the part's id.
  const { id, sessionID, shellID } = message
  return { id: userShellPartId(id), sessionID, messageID: id, type: 'tool', callID: shellID, tool: 'shell', state: shellState(message) }
}

function shellState({ command, status, signal, exit, output: kept, time: { created, completed } }: ShellMessage): ToolState {
  const input = { command }
  const output = kept?.output ?? ''
  // While the command runs, its output so far travels in the metadata; only a finished state has
  // an output of its own.
  if (status === 'running') return { status, input, metadata: { output }, time: { start: created } }
  // A missing end falls back to the start, which gives a duration of zero.
  const time = { start: created, end: completed ?? created }
  // An exit code of 0 or none at all is no failure; 1 is, and so is any signal, whatever the
  // status says.
  const hasFailed = status === 'killed' || status === 'timeout' || !!signal || !!exit
  if (!hasFailed) return { status: 'completed', input, output, time }
  // The signal is preferred, as it tells more than the code: a killed command with `SIGTERM` is
  // described by its status and "(SIGTERM)".
  const cause = signal || exit
  // Keeps the output beside the error, so what the command printed before it failed isn't lost.
  return { status: 'error', input, error: describeEnd(status, cause), output, metadata: { shellStatus: status }, time }
}

function describeEnd(status: Exclude<ShellMessage['status'], 'running'>, cause: string | number | undefined): string {
  const words = translateNow(`chat.toolPart.shellEnd.${status}`)
  // Compared with undefined, so the brackets are left out only if there is no cause.
  return cause === undefined ? words : `${words} (${cause})`
}

export function subagentRunToToolPart({ id, sessionID, time: { created } }: MessageRecord, run: SubagentRun, start: number): ToolPart {
  const call = {
    input: { agent: run.agent ?? 'subagent', description: run.description ?? '' },
    metadata: { sessionID: run.childSessionID },
  }
  // The report's message is created when the run is over, so its time is the end and not the
  // start.
  const time = { start, end: created }
  // The record type demands an entry for each state of a run. A cancelled run is an error to the
  // card, with its output as the error text; a running one has no end yet.
  const states: Record<SubagentRun['state'], ToolState> = {
    running: { ...call, status: 'running', time: { start } },
    completed: { ...call, status: 'completed', output: run.output, time },
    error: { ...call, status: 'error', error: run.output, time },
    cancelled: { ...call, status: 'error', error: run.output, time },
  }
  const state = states[run.state]
  // The suffix tells the part from its message: `m1` gives `m1:subagent`.
  return { id: `${id}:subagent`, sessionID, messageID: id, type: 'tool', callID: run.childSessionID, tool: 'subagent', state }
}
