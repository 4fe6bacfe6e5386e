import type { FileDiffInfo, SessionMessageAssistant, SessionMessageInfo } from '@opencode/client'
import { ApiError, messageNotFound } from '../http/errors'
import type { SnapshotStore } from '../snapshots/snapshot-store'
import type { StoredSession } from './stored-session'

/** More than any file has. */
const wholeFile = 10_000_000

/** `from` and `to` are prompts: the range goes from the turn of the first to the end of the turn of the last. */
type Range = { from?: string; to?: string; context?: number }

/** What the agent's turns have changed, the newest one when none is named. */
export async function diffTurns(session: StoredSession, range: Range, snapshots: SnapshotStore): Promise<FileDiffInfo[]> {
  const { messages, info } = session.state
  const from = range.from ?? messages.findLast(({ type }) => type === 'user')?.id
  if (!from) return []
  const first = findPrompt(session, from)
  const last = findPrompt(session, range.to ?? from)
  if (last < first) throw new ApiError('InvalidRequestError', 'The last turn lies before the first one', { field: 'to' })
  const turns = messages.slice(...findTurns(messages, first, last))
  if (turns.some(({ type }) => type === 'location-switched')) {
    throw new ApiError('InvalidRequestError', 'The session has moved to another folder in between', { field: 'from' })
  }

  const steps = turns.filter((message): message is SessionMessageAssistant => message.type === 'assistant')
  const taken = steps.flatMap(({ snapshot }) => [snapshot?.start, snapshot?.end]).filter((id) => id !== undefined)
  const isRunning = steps.at(-1)?.time.completed === undefined
  const { directory } = info.location
  const [start, end] = [taken[0], (isRunning && (await snapshots.take(directory))) || taken.at(-1)]
  if (!start || !end) return []
  return snapshots.diff(directory, start, end, await snapshots.changedFiles(directory, start, end), range.context ?? wholeFile)
}

function findPrompt({ id, state }: StoredSession, messageID: string): number {
  const index = state.messages.findIndex((message) => message.id === messageID)
  if (index < 0) throw messageNotFound(id, messageID)
  if (state.messages[index]?.type === 'user') return index
  throw new ApiError('InvalidRequestError', `The message ${messageID} is no prompt`, { field: 'from' })
}

/** A turn ends where the session came to rest. Copies of before 2.3.0 don't tell that: there each prompt has a turn of its own. */
function findTurns(messages: SessionMessageInfo[], first: number, last: number): [start: number, end: number] {
  const isMarked = messages.some(({ type }) => type === 'idle')
  const start = isMarked ? messages.findLastIndex(({ type }, index) => type === 'idle' && index < first) + 1 : first
  const end = messages.findIndex(({ type }, index) => index > last && type === (isMarked ? 'idle' : 'user'))
  return [start, end < 0 ? messages.length : end]
}
