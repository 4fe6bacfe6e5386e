/*
 * Finds which files changed by a run of messages were also changed by other sessions in the same
 * folder during that run. The snapshots of the assistant messages give the files, and the first
 * and last of these messages give the span of time. Up to five overlapping sessions outside the
 * first one's family are then read, and their writes are intersected with those files. A session
 * whose messages can't be read adds nothing.
 */
import { normalizePath, resolvePath } from '../../lib/paths'
import { isFileChangeTool, isShellTool } from '../../lib/tool-names'
import { opencodeClient } from '../../runtime/opencode/client'
import type { MessageRecord, PartRecord } from '../../runtime/opencode/records'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { compareByActivity } from '../../sync/session-records'
import { readMessageParts } from '../../sync/sync-reads'
import { collectChangedFiles, getChangedFilePath } from '../../kit/diffs/tool-changes'
import { listFamily } from '../work-status/session-family'

/** Of more sessions, the last ones count. */
const mostSessions = 5
const mostMessages = 50

/**
 * The files of these messages that other sessions have changed meanwhile. OpenCode compares the folder before and after each message,
 * and takes back all that differs. Only there it notes what commands have written, and then either session may have done it.
 */
export async function findFilesOfOthers(directory: string, messages: readonly MessageRecord[]): Promise<string[]> {
  const answers = messages.filter((message) => message.role === 'assistant')
  const listChanged = (message: MessageRecord) => {
    return (message.role === 'assistant' && message.snapshot?.files?.map((file) => resolvePath(directory, file))) || []
  }
  const taken = new Set(answers.flatMap(listChanged))
  const [first, last] = [answers[0], answers.at(-1)]
  if (!first || !last || taken.size === 0) return []
  // A last answer without a completion time leaves the span open at its end, so whatever was
  // updated since `from` overlaps.
  const [from, to] = [first.time.created, last.time.completed ?? Infinity]
  // What file tools wrote here is accounted for. If this run edited `a.ts` with a tool, a command
  // elsewhere whose snapshot also lists `a.ts` is not held responsible for it.
  const edited = new Set(answers.flatMap(({ id }) => listWrittenFiles(directory, readMessageParts(id) ?? [])))
  const { activeSessions, entityById } = useGlobalSessions.getState()
  const family = listFamily(entityById, first.sessionID).map(({ id }) => id)
  const others = activeSessions.filter(({ id, directory: folder, time }) => {
    return !family.includes(id) && normalizePath(folder) === normalizePath(directory) && time.updated >= from && time.created <= to
  })
  const written = await Promise.all(
    others
      .toSorted(compareByActivity)
      .slice(0, mostSessions)
      .map(async ({ id, time: { created } }) => {
        const { items } = await opencodeClient.getSessionMessages(id, { limit: mostMessages }, directory).catch(() => ({ items: [] }))
        // A fork begins with copies of messages that are older than itself.
        const own = items.filter(
          ({ info: { time } }) => time.created >= created && time.created <= to && (time.completed ?? Infinity) >= from,
        )
        return own.flatMap(({ info, parts }) => {
          const hasCommand = parts.some((part) => part.type === 'tool' && isShellTool(part.tool))
          const byCommand = hasCommand ? listChanged(info).filter((path) => !edited.has(path)) : []
          return [...listWrittenFiles(directory, parts), ...byCommand]
        })
      }),
  )
  return [...new Set(written.flat())].filter((path) => taken.has(path))
}

/**
 * Counts completed calls alone, since a failed or running one may have written nothing. One call
 * can yield the same path twice; both callers put the result into a set.
 */
function listWrittenFiles(directory: string, parts: readonly PartRecord[]): string[] {
  return parts.flatMap((part) => {
    if (part.type !== 'tool' || part.state.status !== 'completed' || !isFileChangeTool(part.tool)) return []
    const { input, metadata } = part.state
    const paths = [getChangedFilePath(part.tool, input, metadata), ...collectChangedFiles(metadata, directory).map(({ path }) => path)]
    return paths.flatMap((path) => (path ? resolvePath(directory, path) : []))
  })
}
