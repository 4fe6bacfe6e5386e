/*
 * Rebuilds what an agent changed in a stretch of a session from the patches its tool calls
 * reported. The history is read page by page from the newest message back, cut to the range and
 * turned oldest first, because patches can only be joined in the order they were made. The joined
 * changes sit in a map under each file's latest path. Where a patch is null, the record comes from
 * the present diff of the working copy instead.
 */
import type { FileDiffInfo, SessionInfo, SessionMessageInfo, SessionMessagesResponse, VcsDiffOutput } from '@opencode-ai/client'
import { HttpFailure } from '../../http/failure'
import type { OpenCodeLink } from '../../services'
import { sessionPath } from '../ask-opencode'
import { countChanges, joinPatches, limitContext } from './join-patches'

const messagesPerPage = 200
const usualContext = 3

/** A changed file as tool calls report it. */
type FileChange = FileDiffInfo & { movePath?: string }
/** What all calls together made of a file. Null: their patches do not tell the whole change. */
type JoinedChange = { status: FileDiffInfo['status']; patch: string | null }

/** Message ids, both included. Without `from` it begins with the first message, without `to` it goes on to the last. */
type DiffRange = { from?: string; to?: string; context?: number }

/** What the agent changed from one message to another, one record a file. */
export async function readSessionDiff(openCode: OpenCodeLink, sessionId: string, range: DiffRange): Promise<FileDiffInfo[]> {
  const context = range.context ?? usualContext
  const changes = joinChanges(await readMessages(openCode, sessionId, range))
  const isIncomplete = [...changes.values()].some(({ patch }) => patch === null)
  // The working copy costs two more requests, so it is asked only when some file lacks a joined
  // patch.
  const present = isIncomplete ? await readPresentDiff(openCode, sessionId, context) : []
  return [...changes].toSorted(([a], [b]) => (a < b ? -1 : 1)).flatMap(([file, { status, patch }]) => {
    // The record is taken over whole, with its own status and counts. A file that the working copy
    // no longer shows as changed yields nothing.
    if (patch === null) return present.filter((diff) => diff.file === file)
    const counts = countChanges(patch)
    // Edits that cancel each other out leave no record, but an added or deleted file stays even
    // with 0 and 0, as an empty one has.
    if (status === 'modified' && counts.additions + counts.deletions === 0) return []
    const names = `--- ${status === 'added' ? '/dev/null' : `a/${file}`}\n+++ ${status === 'deleted' ? '/dev/null' : `b/${file}`}\n`
    return [{ file, patch: names + limitContext(patch, context), ...counts, status }]
  })
}

async function readMessages(openCode: OpenCodeLink, sessionId: string, { from, to }: DiffRange): Promise<SessionMessageInfo[]> {
  const newestFirst: SessionMessageInfo[] = []
  const find = (id: string) => newestFirst.findIndex((message) => message.id === id)
  let query = `limit=${messagesPerPage}&order=desc`
  for (;;) {
    const page = await read<SessionMessagesResponse>(openCode, `${sessionPath(sessionId)}/message?${query}`)
    newestFirst.push(...page.data)
    // `to` is not looked for here: it is no older than `from`, so the pages that reach `from` hold
    // it too. Without `from` the whole history is read.
    if (!page.cursor.next || (from !== undefined && find(from) !== -1)) break
    query = `limit=${messagesPerPage}&cursor=${encodeURIComponent(page.cursor.next)}`
  }
  // The list runs backwards, so `to` marks the start. With m5 to m1 read, from m2 to m4 gives
  // start 1 and end 3, and the slice m4, m3, m2 is then reversed.
  const start = to === undefined ? 0 : find(to)
  const end = from === undefined ? newestFirst.length - 1 : find(from)
  if (start === -1 || end === -1) throw new HttpFailure(404, 'This message was not found.', { _tag: 'MessageNotFoundError' })
  return newestFirst.slice(start, end + 1).toReversed()
}

function joinChanges(messages: SessionMessageInfo[]): Map<string, JoinedChange> {
  const changes = new Map<string, JoinedChange>()
  for (const message of messages) {
    if (message.type !== 'assistant') continue
    for (const part of message.content) {
      // A failed call counts as well, since it may have changed files before it failed. One still
      // running is left out.
      if (part.type !== 'tool' || (part.state.status !== 'completed' && part.state.status !== 'error')) continue
      const { files } = part.state.metadata ?? {}
      if (Array.isArray(files)) for (const change of files.filter(isFileChange)) addChange(changes, change)
    }
    // Files that a command changed are only named; what happened to them, the working copy tells.
    for (const file of message.snapshot?.files ?? []) if (!changes.has(file)) changes.set(file, { status: 'modified', patch: null })
  }
  return changes
}

function isFileChange(value: unknown): value is FileChange {
  const change = value as Partial<FileChange> | null
  return typeof change?.file === 'string' && typeof change.patch === 'string'
}

function addChange(changes: Map<string, JoinedChange>, { file, movePath, patch, status }: FileChange): void {
  const earlier = changes.get(file)
  // The entry goes first, so that a moved file is found only under its new path, and one added and
  // then deleted within the range vanishes altogether.
  changes.delete(file)
  if (!earlier) changes.set(movePath ?? file, { status, patch })
  else if (earlier.status !== 'added' || status !== 'deleted') {
    // Added then modified stays added, deleted then added becomes modified, modified then deleted
    // is deleted. A null patch stays null, whatever follows.
    changes.set(movePath ?? file, {
      status: earlier.status === 'added' ? 'added' : earlier.status === 'deleted' ? 'modified' : status,
      patch: earlier.patch === null ? null : joinPatches(earlier.patch, patch),
    })
  }
}

async function readPresentDiff(openCode: OpenCodeLink, sessionId: string, context: number): Promise<FileDiffInfo[]> {
  const session = await read<{ data: SessionInfo }>(openCode, sessionPath(sessionId))
  const { directory } = session.data.location
  return (await read<VcsDiffOutput>(openCode, `/api/vcs/diff?mode=working&context=${context}`, directory)).data
}

/** Refusals are thrown on as OpenCode worded them. */
async function read<Answer>(openCode: OpenCodeLink, path: string, directory?: string): Promise<Answer> {
  const response = await openCode.request(path, { directory })
  // An answer that is no JSON becomes an empty object, so a refusal still gets its status and the
  // general message.
  const body = (await response.json().catch(() => ({}))) as Answer & { message?: string }
  if (!response.ok) throw new HttpFailure(response.status, body.message ?? 'OpenCode could not tell what has changed.', { ...body })
  return body
}
