import { normalizePath, resolvePath } from '../../lib/paths'
import { isFileChangeTool, isShellTool } from '../../lib/tool-names'
import { opencodeClient } from '../../runtime/opencode/client'
import type { AssistantMessage, MessageRecord, MessageWithParts, PartRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { listFamilyIds } from '../../sync/session-family'
import { compareByActivity } from '../../sync/session-records'
import { readMessageParts } from '../../sync/sync-reads'
import { collectChangedFiles, getChangedFilePath } from './tool-changes'

// OpenCode compares the folder before and after each message. So it also notes there what other sessions have changed meanwhile.

/** Of more sessions, the last ones count. */
const mostSessions = 5
const messagesPerPage = 50
const mostPages = 6
/** In milliseconds: a message may be compared with what the folder was a moment before. */
const tolerance = 1_000

/**
 * The files of these messages that other sessions have changed meanwhile, all of which would be taken back with them. Of what commands
 * have written, either session may have done it.
 */
export async function findFilesChangedByOthers(directory: string, messages: readonly MessageRecord[]): Promise<string[]> {
  const answers = messages.filter((message) => message.role === 'assistant')
  const taken = new Set(answers.flatMap((answer) => listNotedFiles(directory, answer)))
  if (taken.size === 0) return []
  const edited = listEditedFiles(directory, answers)
  const written = (await readAnswersOfOthers(directory, answers)).flatMap(({ info, parts }) => {
    const hasCommand = parts.some((part) => part.type === 'tool' && isShellTool(part.tool))
    const byCommand = hasCommand ? listNotedFiles(directory, info).filter((path) => !edited.has(path)) : []
    return [...listWrites(directory, parts).map(({ path }) => path), ...byCommand]
  })
  return [...new Set(written)].filter((path) => taken.has(path))
}

/**
 * The files that other sessions have written while these messages came, and this one has not: neither by its own tools, nor by a
 * command, which changes them at another moment.
 */
export async function findFilesChangedOnlyByOthers(directory: string, messages: readonly MessageRecord[]): Promise<ReadonlySet<string>> {
  const answers = messages.filter((message) => message.role === 'assistant')
  const edited = listEditedFiles(directory, answers)
  const writes = (await readAnswersOfOthers(directory, answers)).flatMap(({ parts }) => listWrites(directory, parts))
  const isExplained = (path: string, { time }: AssistantMessage) => {
    const [from, to] = [time.created - tolerance, (time.completed ?? Infinity) + tolerance]
    return writes.some((write) => write.path === path && write.time.end >= from && write.time.end <= to)
  }
  const isOwn = (path: string) =>
    edited.has(path) || answers.some((answer) => listNotedFiles(directory, answer).includes(path) && !isExplained(path, answer))
  return new Set(writes.flatMap(({ path }) => (isOwn(path) ? [] : path)))
}

/** What other sessions have answered in this folder between the first and the last of these answers. */
async function readAnswersOfOthers(directory: string, answers: readonly AssistantMessage[]): Promise<MessageWithParts[]> {
  const [first, last] = [answers[0], answers.at(-1)]
  if (!first || !last) return []
  const [from, to] = [first.time.created, last.time.completed ?? Infinity]
  const { activeSessions, entityById } = useGlobalSessions.getState()
  const family = listFamilyIds([...entityById.values()], first.sessionID)
  const others = activeSessions.filter(({ id, directory: folder, time }) => {
    return !family.includes(id) && normalizePath(folder) === normalizePath(directory) && time.updated >= from && time.created <= to
  })
  const found = await Promise.all(
    others
      .toSorted(compareByActivity)
      .slice(0, mostSessions)
      .map(async ({ id, time: { created } }) => {
        const items = await readMessagesSince(id, from, directory)
        // A fork begins with copies of messages that are older than itself.
        return items.filter(({ info: { time } }) => time.created >= created && time.created <= to && (time.completed ?? Infinity) >= from)
      }),
  )
  return found.flat()
}

/** Others may have gone on for long since then. What could be read is better than nothing. */
async function readMessagesSince(sessionId: string, time: number, directory: string): Promise<MessageWithParts[]> {
  const messages: MessageWithParts[] = []
  let cursor: string | undefined
  for (let page = 0; page < mostPages; page++) {
    const options = { limit: messagesPerPage, cursor, partShells: true }
    const answer = await opencodeClient.getSessionMessages(sessionId, options, directory).catch(() => null)
    if (!answer) break
    const { items } = answer
    messages.unshift(...items)
    cursor = answer.cursor.next
    if (!cursor || !items[0] || items[0].info.time.created < time) break
  }
  return messages
}

function listNotedFiles(directory: string, message: MessageRecord): string[] {
  return (message.role === 'assistant' && message.snapshot?.files?.map((file) => resolvePath(directory, file))) || []
}

function listEditedFiles(directory: string, answers: readonly AssistantMessage[]): ReadonlySet<string> {
  return new Set(answers.flatMap(({ id }) => listWrites(directory, readMessageParts(id) ?? []).map(({ path }) => path)))
}

/** What tools for files have done. */
function listWrites(directory: string, parts: readonly PartRecord[]): { path: string; time: { end: number } }[] {
  return parts.flatMap((part) => {
    if (part.type !== 'tool' || part.state.status !== 'completed' || !isFileChangeTool(part.tool)) return []
    const { input, metadata, time } = part.state
    const paths = [getChangedFilePath(part.tool, input, metadata), ...collectChangedFiles(metadata, directory).map(({ path }) => path)]
    return paths.flatMap((path) => (path ? { path: resolvePath(directory, path), time } : []))
  })
}
