import { isRecord } from '../../../lib/is-record'
import type { MessageWithParts } from '../records'

// Notes to the agent that the user stopped something it had started. They are posted before the thing is stopped, so
// that the agent reads the cancelled result as the user's doing and not as a failure. Where stopping fails they stay, and must be
// true then, too.

export type StopNote = { text: string; description: string; metadata: Record<string, unknown> }

const stoppedSubagentKey = 'morvalenStoppedSubagent'
export const stoppedShellsKey = 'morvalenStoppedShells'

export function buildSubagentStoppedNote(childSessionID: string, description?: string): StopNote {
  const subagent = description ? `the subagent "${description}"` : 'a subagent'
  return {
    text: [
      `The user stopped ${subagent} (sessionID: ${childSessionID}).`,
      'The result for it that follows reports that the subagent was cancelled.',
      'That is how the stop shows up: the subagent did not fail on its own, the user cancelled it.',
      'Do not start it again just because of that result.',
      'If the result says instead that the subagent ended by itself, it could not be stopped, and the result counts.',
      'The same work is fine to delegate later when the task or the user needs it.',
    ].join(' '),
    description: 'Subagent stopped by the user',
    metadata: { [stoppedSubagentKey]: { sessionID: childSessionID } },
  }
}

export function buildShellsStoppedNote(shells: { shellID: string; command: string }[], stoppedAt: number): StopNote {
  const isOne = shells.length === 1
  const list = shells.map(({ shellID, command }) => `- ${command} (shellID: ${shellID})`)
  return {
    text: [
      `The user stopped ${isOne ? 'this background shell' : 'these background shells'}:`,
      ...list,
      `${isOne ? 'It' : 'They'} did not fail. Do not start ${isOne ? 'it' : 'them'} again just because of that.`,
      'If a report says instead that a shell exited by itself, it could not be stopped, and the report counts.',
    ].join('\n'),
    description: isOne ? 'Background shell stopped by the user' : 'Background shells stopped by the user',
    metadata: { [stoppedShellsKey]: { shellIDs: shells.map(({ shellID }) => shellID), stoppedAt } },
  }
}

/** The subagent's session when the message is a note that the user stopped it. */
export function readStoppedSubagent({ info }: MessageWithParts): string | null {
  const note = info.role === 'synthetic' ? info.metadata?.[stoppedSubagentKey] : undefined
  return isRecord(note) && typeof note.sessionID === 'string' ? note.sessionID : null
}
