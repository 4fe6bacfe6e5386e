/*
 * Finds out from a session's messages how background shells and subagents ended and whether the
 * user stopped them. Most lookups share one backward search over synthetic messages, to which each
 * hands a reader that answers undefined for a message that doesn't concern it. What they read is
 * loosely typed metadata, so each field is checked before use.
 */
import { isRecord } from '../../../lib/is-record'
import type { MessageRecord, SyntheticMessage } from '../records'
import { readStoppedSubagent, stoppedShellsKey } from './stop-notes'
import { firstText } from './tool-call-readers'

// What became of work in the background stands in messages of its own, which the agent reads, too.

type Metadata = Record<string, unknown>

/** The newest message that tells what is looked for. */
function findNote<Note>(messages: readonly MessageRecord[], read: (metadata: Metadata, message: SyntheticMessage) => Note | undefined) {
  // Messages are expected oldest first, so walking back makes the newest match win. An undefined
  // from the reader means "go on with an older one", not "nothing found".
  for (let index = messages.length - 1; index >= 0; index--) {
    const message = messages[index]!
    const note = message.role === 'synthetic' && message.metadata ? read(message.metadata, message) : undefined
    if (note !== undefined) return note
  }
  return undefined
}

// ---- shells

export type ShellCompletion = { status: 'exited' | 'timeout' | 'killed'; exit?: number; endedAt: number; output: string }

export function findShellCompletion(messages: readonly MessageRecord[], shellID: string): ShellCompletion | undefined {
  return findNote(messages, (metadata, { text, time }) => {
    if (metadata.source !== 'shell' || metadata.shellID !== shellID) return undefined
    const { status, exit, endedAt } = metadata
    // A status other than these two counts as exited, and an exit code that is no number is left
    // out. Without a recorded end the message's creation time stands in.
    return {
      status: status === 'timeout' || status === 'killed' ? status : 'exited',
      ...(typeof exit === 'number' && { exit }),
      endedAt: typeof endedAt === 'number' ? endedAt : time.created,
      output: text,
    }
  })
}

/**
 * An exit without a known code is no failure: exited with 0 or without a code gives false, exited
 * with 2 or a timeout gives true.
 */
export function isFailedShellCompletion({ status, exit }: ShellCompletion): boolean {
  return status !== 'exited' || (exit !== undefined && exit !== 0)
}

/** When the user stopped the shell. */
export function findShellStop(messages: readonly MessageRecord[], shellID: string): { stoppedAt: number } | undefined {
  return findNote(messages, (metadata, { time }) => {
    const note = metadata[stoppedShellsKey]
    // One note can cover several shells, so the id is looked up in its list.
    if (!isRecord(note) || !Array.isArray(note.shellIDs) || !note.shellIDs.includes(shellID)) return undefined
    return { stoppedAt: typeof note.stoppedAt === 'number' ? note.stoppedAt : time.created }
  })
}

// ---- subagents

const runStates = ['running', 'completed', 'error', 'cancelled'] as const

export type SubagentRun = {
  childSessionID: string
  agent?: string
  description?: string
  state: (typeof runStates)[number]
  output: string
}

/** The report of a subagent, when the message is one. */
export function readSubagentRun(message: MessageRecord): SubagentRun | undefined {
  const metadata = message.role === 'synthetic' ? message.metadata : undefined
  const childSessionID = metadata?.source === 'subagent' ? firstText(metadata, 'sessionID') : undefined
  // An unknown state makes the whole message unreadable as a report, and a search then goes on to
  // an older one.
  const state = runStates.find((known) => known === metadata?.state)
  // The role is tested again so that TypeScript knows the message has a text below.
  if (message.role !== 'synthetic' || !childSessionID || !state) return undefined
  const [agent, description] = [firstText(metadata, 'agent'), firstText(metadata, 'description')]
  return { childSessionID, ...(agent && { agent }), ...(description && { description }), state, output: message.text }
}

export function findSubagentRun(
  messages: readonly MessageRecord[],
  childSessionID: string,
): (SubagentRun & { reportedAt: number }) | undefined {
  // Goes through the message reader instead of the metadata, so that both apply the same checks.
  return findNote(messages, (_metadata, message) => {
    const run = readSubagentRun(message)
    return run?.childSessionID === childSessionID ? { ...run, reportedAt: message.time.created } : undefined
  })
}

export function hasUserStoppedSubagent(messages: readonly MessageRecord[], childSessionID: string): boolean {
  // Any stop note for this subagent counts, wherever it stands; a later report doesn't undo it.
  // The reader looks at the message alone, hence the empty parts.
  return messages.some((info) => readStoppedSubagent({ info, parts: [] }) === childSessionID)
}
