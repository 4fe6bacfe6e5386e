import type { Translate } from '../../../i18n/translate'
import type { ToolPart, ToolState } from '../../../runtime/opencode/records'
import { isFailedShellCompletion, type ShellCompletion, type SubagentRun } from '../../../runtime/opencode/tool-calls/background-reports'

// A call that starts work in the background counts as completed at once. These lay what became of the work over it.

export type BackgroundShellState =
  | { kind: 'running'; output: string }
  | { kind: 'finished'; completion: ShellCompletion }
  | { kind: 'stopped'; endedAt: number; output: string }
  | { kind: 'unknown' }

export type SubagentRunState = { kind: 'running' } | { kind: 'finished'; run: SubagentRun & { reportedAt: number } } | { kind: 'unknown' }

type Launch = Extract<ToolState, { status: 'completed' }>

function until({ time: { start } }: Launch, end: number) {
  return { start, end: Math.max(start, end) }
}

export function applyBackgroundShellOverlay(part: ToolPart, overlay: BackgroundShellState, t: Translate): ToolPart {
  const { state } = part
  if (state.status !== 'completed' || overlay.kind === 'unknown') return part
  const {
    input,
    time: { start },
  } = state
  if (overlay.kind === 'running') {
    return { ...part, state: { status: 'running', input, metadata: { output: overlay.output }, time: { start } } }
  }
  // The metadata of the launch goes: it may say that the launch's own output was dropped, which nobody needs back.
  if (overlay.kind === 'stopped') {
    return { ...part, state: { ...state, metadata: {}, output: overlay.output, time: until(state, overlay.endedAt) } }
  }
  const { completion } = overlay
  const ended = { input, metadata: { exit: completion.exit }, output: completion.output, time: until(state, completion.endedAt) }
  if (!isFailedShellCompletion(completion)) return { ...part, state: { ...ended, status: 'completed' } }
  return { ...part, state: { ...ended, status: 'error', error: shellCompletionErrorText(completion, t) } }
}

function shellCompletionErrorText({ status, exit = 0 }: ShellCompletion, t: Translate): string {
  if (status === 'exited') return t('chat.toolPart.background.exited', { code: exit })
  return t(status === 'timeout' ? 'chat.toolPart.background.timedOut' : 'chat.toolPart.background.killed')
}

export function applySubagentRunOverlay(part: ToolPart, overlay: SubagentRunState): ToolPart {
  const { state } = part
  if (state.status !== 'completed' || overlay.kind === 'unknown') return part
  const {
    input,
    metadata,
    time: { start },
  } = state
  if (overlay.kind === 'running') return { ...part, state: { status: 'running', input, metadata, time: { start } } }
  const { output, reportedAt, state: outcome } = overlay.run
  const time = until(state, reportedAt)
  return { ...part, state: outcome === 'error' ? { status: 'error', input, metadata, error: output, time } : { ...state, output, time } }
}

/** In a copy of a session: what still runs is the original's, and only there somebody tells how it ends. */
export function withoutRunning(part: ToolPart): ToolPart {
  if (part.state.status !== 'running') return part
  const { input, metadata, time } = part.state
  return { ...part, state: { status: 'completed', input, metadata, output: '', time: { ...time, end: time.start } } }
}

/** A subagent that the user stopped ends its call with an error, which is none to them. */
export function withStoppedNotice(part: ToolPart, notice: string): ToolPart {
  if (part.state.status !== 'error') return part
  const { input, metadata, time } = part.state
  return { ...part, state: { status: 'completed', input, metadata, time, output: notice } }
}
