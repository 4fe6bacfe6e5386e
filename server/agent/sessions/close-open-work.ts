/*
 * Ends what a run has left open in a session by emitting the events that would otherwise never
 * come. It goes from the inside outwards: texts and tool calls first, then the step that holds
 * them, and after a crash also the shells and the execution. The functions here only read the
 * state and emit events, and where nothing is open they emit nothing.
 */
import type { SessionMessageAssistant, SessionStructuredError } from '@opencode/client'
import type { SnapshotStore } from '../snapshots/snapshot-store'
import { openAssistant, runningCompaction } from './session-state'
import { textKey } from './project-event'
import type { StoredSession } from './stored-session'

/** Ends every text, tool call, step and summary that a run left open, so that nothing looks at work for ever. */
export async function closeOpenWork(session: StoredSession, error: SessionStructuredError, snapshots: SnapshotStore): Promise<void> {
  const compaction = runningCompaction(session.state)
  // A compaction is a message of its own and can run without an open assistant message, so it is
  // dealt with before the early return below.
  if (compaction) session.emit('session.compaction.failed', { reason: compaction.reason, error, inputID: compaction.id })
  const message = openAssistant(session.state)
  if (!message) return
  closeTexts(session, message)
  closeTools(session, message)
  // The step comes last, so that it does not end with texts or calls still open in it.
  session.emit('session.step.failed', { assistantMessageID: message.id, error, ...(await changesOfStep(session, message, snapshots)) })
}

/** What the step has changed until now: a message that is reverted later has to put it back. */
export async function changesOfStep(
  session: StoredSession,
  message: SessionMessageAssistant,
  snapshots: SnapshotStore,
): Promise<{ snapshot?: string; files?: string[] }> {
  const { directory } = session.info.location
  const start = message.snapshot?.start
  // Only tool calls count as work that may have changed files; a step of mere text is spared the
  // snapshot.
  const hasWorked = message.content.some((entry) => entry.type === 'tool')
  const snapshot = start && hasWorked ? await snapshots.take(directory) : null
  // Without a start there is nothing to compare with. The empty object adds no fields when the
  // caller spreads it into its event.
  if (!start || !snapshot) return {}
  // A comparison that fails counts as no changed files: the snapshot is still handed on, only
  // `files` is left out.
  const files = await snapshots.changedFiles(directory, start, snapshot).catch(() => [])
  return { snapshot, ...(files.length > 0 && { files }) }
}

function closeTexts(session: StoredSession, message: SessionMessageAssistant): void {
  const count = { text: 0, reasoning: 0 }
  for (const entry of message.content) {
    if (entry.type === 'tool') continue
    // Counts per kind, and counts ended entries too: reasoning, text, reasoning get 0, 0 and 1.
    // Skipping the ended ones would give keys that do not match those in `openTexts`.
    const ordinal = count[entry.type]++
    if (!session.state.openTexts.has(textKey(message.id, entry.type, ordinal))) continue
    // The projection replaces the text by the one given here, so what has arrived until now is
    // passed along and kept.
    session.emit(`session.${entry.type}.ended`, { assistantMessageID: message.id, ordinal, text: entry.text })
  }
}

function closeTools(session: StoredSession, message: SessionMessageAssistant): void {
  for (const call of message.content) {
    if (call.type !== 'tool' || call.state.status === 'completed' || call.state.status === 'error') continue
    session.emit('session.tool.failed', {
      assistantMessageID: message.id,
      id: call.id,
      error: { type: 'aborted', message: 'Interrupted' },
      executed: call.executed ?? false,
      ...(call.state.status === 'running' && { metadata: call.state.metadata }),
    })
  }
}

/** At start: what was at work when the agent was killed did not survive it. */
export async function closeAfterCrash(session: StoredSession, snapshots: SnapshotStore): Promise<void> {
  await closeOpenWork(session, { type: 'aborted', message: 'The agent ended while this was at work' }, snapshots)
  // The projection of this event deletes the shell from this very map. A `Map` allows that while
  // it is being walked.
  for (const shell of session.state.shells.values()) {
    session.emit('session.shell.ended', {
      shell: { ...shell, status: 'killed', time: { ...shell.time, completed: Date.now() } },
      output: { output: '', cursor: 0, size: 0, truncated: false },
    })
  }
  // With the reason `shutdown` the projection ends the execution without adding an idle message.
  if (session.state.executing) session.emit('session.execution.interrupted', { reason: 'shutdown' })
}
