import type { SessionInfo } from '@opencode/client'
import {
  archiveRequest,
  metadataPatch,
  type MorvalenMetadata,
  unarchiveRequest,
  type ArchiveAnswer,
  type UnarchiveAnswer,
} from '../../src/contract/sessions'
import { oneAtATimeByKey } from '../../src/lib/in-turn'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeEvent, OpenCodeLink } from '../opencode/link/open-code-link'
import { ProjectRoots } from '../opencode/sessions/project-roots'
import type { Room } from '../services'
import { imageGrantsRoom } from './image-grants'
import { LinkedWorkBook } from './linked-work'
import { sessionAssistRoom } from './session-assist'
import type { SessionArchive } from './session-book'
import { sessionFoldersRoom } from './session-folders'
import { sessionKnowledgeRoom } from './session-knowledge'

export const sessionsRoom: Room<'sessions'> = (routes, services) => {
  for (const room of [sessionFoldersRoom, sessionKnowledgeRoom, sessionAssistRoom, imageGrantsRoom]) room(routes, services)
  const { http } = routes
  const { openCode, stream, activity, spaces, log } = services
  const book = services.sessions
  const projects = new ProjectRoots(openCode)
  const linkedWork = new LinkedWorkBook(book)
  const inTurn = oneAtATimeByKey()
  openCode.onEvent((event) => {
    linkedWork.follow(event).catch((error) => log.warn('sessions', 'What a session works on could not be noted', error))
    keepUp(book, event).catch((error) => log.warn('sessions', 'A deleted session could not be forgotten', error))
    followArchive(event).catch((error) => log.warn('sessions', 'What became of a session in OpenCode could not be noted', error))
  })

  /** Users archive in their terminals, too. What is archived here OpenCode doesn't learn, so nothing of it comes back. */
  async function followArchive({ type, data }: OpenCodeEvent): Promise<void> {
    const id = data.sessionID as string
    // Not at the event's own time: an isolated space can write anything there.
    if (type === 'session.archived') await inTurn(id, () => archive([id], Date.now()))
    if (type === 'session.unarchived') await inTurn(id, () => restore([id]))
  }

  /** A side conversation goes into the archive and comes back with the session that it is about. */
  async function readWithSides(ids: string[]) {
    const sideIds = ids.flatMap((id) => (book.metadata(id) as { morvalen?: MorvalenMetadata }).morvalen?.btwSessionID ?? [])
    const { found, failedIds } = await readSessions(openCode, [...ids, ...sideIds])
    return { found, failedIds: failedIds.filter((id) => ids.includes(id)) }
  }

  async function archive(ids: string[], archivedAt: number, keptId?: string): Promise<ArchiveAnswer> {
    const { found, failedIds } = await readWithSides(ids)
    const archived = await book.archive(
      found.map((session) => session.id),
      archivedAt,
      keptId,
    )
    return { archived, failedIds }
  }

  async function restore(ids: string[]): Promise<UnarchiveAnswer> {
    const { found: all, failedIds } = await readWithSides(ids)
    const found = all.filter(({ location }) => !spaces.isDeleted(location.directory))
    failedIds.push(...all.filter((session) => !found.includes(session) && ids.includes(session.id)).map(({ id }) => id))
    await book.restore(found.map((session) => session.id))
    await projects.learn(found.map((session) => session.projectID))
    const restored = found.map((session) => {
      const worktree = projects.get(session.projectID)
      return book.complete(worktree === undefined ? session : { ...session, project: { id: session.projectID, worktree } })
    })
    for (const {
      location: { directory },
      fork: _fork,
      ...session
    } of restored) {
      const info = { ...session, title: session.title ?? '', directory }
      stream.publish({ type: 'session.created', properties: { info } }, directory)
      const status = activity.activityOf(session.id) === 'idle' ? 'idle' : 'busy'
      stream.publish({ type: 'morvalen:session-status', properties: { sessionID: session.id, status } }, directory)
    }
    return { restored, failedIds }
  }

  http.get('/api/sessions/status', async () => answerJson(await activity.statuses()))

  http.post('/api/morvalen/sessions/archive', async (context) => {
    const { ids, archivedAt, keptId } = await readBody(context.req.raw, archiveRequest)
    return answerJson(await archive(ids, archivedAt, keptId))
  })

  http.post('/api/morvalen/sessions/unarchive', async (context) => {
    const { ids } = await readBody(context.req.raw, unarchiveRequest)
    return answerJson(await restore(ids))
  })

  http.post('/api/morvalen/sessions/:id/metadata', async (context) => {
    const sessionId = context.req.param('id')
    const { patch, goalId } = await readBody(context.req.raw, metadataPatch)
    const session = await readSession(openCode, sessionId)
    if (!session) throw new HttpFailure(404, 'This session was not found.', { code: 'gone' })
    book.noteDirectory(sessionId, session.location.directory)
    return answerJson({ metadata: await book.patchMetadata(sessionId, patch, goalId) })
  })
}

/** Sessions also come, move and go without this server: by the agent itself, or by another program. */
async function keepUp(book: SessionArchive, { type, data }: OpenCodeEvent): Promise<void> {
  const sessionId = data.sessionID as string
  if (type === 'session.deleted') await book.forget(sessionId)
  if (type !== 'session.created' && type !== 'session.moved') return
  book.noteDirectory(sessionId, (data.location as { directory: string }).directory)
}

// ---- asking OpenCode

async function readSessions(openCode: OpenCodeLink, ids: string[]): Promise<{ found: SessionInfo[]; failedIds: string[] }> {
  const distinct = [...new Set(ids)]
  const found: SessionInfo[] = []
  for (let start = 0; start < distinct.length; start += 20) {
    const sessions = await Promise.all(distinct.slice(start, start + 20).map((id) => readSession(openCode, id)))
    found.push(...sessions.filter((session) => session !== null))
  }
  const foundIds = new Set(found.map((session) => session.id))
  return { found, failedIds: distinct.filter((id) => !foundIds.has(id)) }
}

/** Null: OpenCode knows no session with this id. An id that can't be one is refused with 400. */
async function readSession(openCode: OpenCodeLink, id: string): Promise<SessionInfo | null> {
  const response = await openCode.request(sessionPath(id))
  if (response.status === 404 || response.status === 400) return null
  if (!response.ok) throw new HttpFailure(502, 'OpenCode could not read the session.')
  return ((await response.json()) as { data: SessionInfo }).data
}
