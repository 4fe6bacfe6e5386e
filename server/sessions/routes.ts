/*
 * Registers the HTTP routes for sessions and keeps the session book in step with what happens in
 * OpenCode. Requests to archive, restore or patch metadata change the book directly, and
 * OpenCode's events lead to the same archive and restore steps, queued by session id. Restoring
 * also publishes the sessions on the stream, so that listeners learn of them again. Other events
 * record a session's directory, forget a deleted session, note linked work and drop pins on
 * messages that a revert took away.
 */
import { archiveRequest, metadataPatch, type MorvalenMetadata, unarchiveRequest, type UnarchiveAnswer } from '../../src/contract/sessions'
import { oneAtATimeByKey } from '../../src/lib/in-turn'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { readIfKnown, sessionPath } from '../opencode/ask-opencode'
import type { OpenCodeEvent, OpenCodeLink } from '../opencode/link/open-code-link'
import { ProjectRoots } from '../opencode/sessions/project-roots'
import type { Room } from '../services'
import { archiveSessions, readSession, readWithSides } from './archive-sessions'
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
  // The three run side by side and nobody awaits them, so each needs its own catch: a rejection
  // would otherwise go unhandled, and one failure doesn't keep the others from their work.
  openCode.onEvent((event) => {
    linkedWork.follow(event).catch((error) => log.warn('sessions', 'What a session works on could not be noted', error))
    keepUp(book, openCode, event).catch((error) => log.warn('sessions', 'What has gone from a session could not be forgotten', error))
    followArchive(event).catch((error) => log.warn('sessions', 'What became of a session in OpenCode could not be noted', error))
  })

  /** Users archive in their terminals, too. What is archived here OpenCode doesn't learn, so nothing of it comes back. */
  async function followArchive({ type, data }: OpenCodeEvent): Promise<void> {
    const id = data.sessionID as string
    // Not at the event's own time: an isolated space can write anything there.
    if (type === 'session.archived') await inTurn(id, () => archiveSessions(services, [id], Date.now()))
    // Shares the queue with archiving, so an unarchive that follows closely on an archive of the
    // same session waits until that is done.
    if (type === 'session.unarchived') await inTurn(id, () => restore([id]))
  }

  async function restore(ids: string[]): Promise<UnarchiveAnswer> {
    const { found: all, failedIds } = await readWithSides(services, ids)
    // A session whose space was deleted has no folder to come back to, so it stays archived.
    const found = all.filter(({ location }) => !spaces.isDeleted(location.directory))
    // More sessions may be found than were asked for. If "a" was asked for and "b" came along, and
    // both lie in a deleted space, only "a" is reported as failed.
    failedIds.push(...all.filter((session) => !found.includes(session) && ids.includes(session.id)).map(({ id }) => id))
    await book.restore(found.map((session) => session.id))
    // projects.get below answers at once from what was learned, so this has to come first. A
    // project that is still unknown leaves the session without a worktree.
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
      // Listeners get a flat directory in place of location, no fork, and a title that is never
      // missing. The answer to the caller keeps the full sessions.
      const info = { ...session, title: session.title ?? '', directory }
      stream.publish({ type: 'session.created', properties: { info } }, directory)
      // A session that is waiting to retry is told as busy.
      const status = activity.activityOf(session.id) === 'idle' ? 'idle' : 'busy'
      stream.publish({ type: 'morvalen:session-status', properties: { sessionID: session.id, status } }, directory)
    }
    return { restored, failedIds }
  }

  http.get('/api/sessions/status', async () => answerJson(await activity.statuses()))

  http.post('/api/morvalen/sessions/archive', async (context) => {
    const { ids, archivedAt, keptId } = await readBody(context.req.raw, archiveRequest)
    return answerJson(await archiveSessions(services, ids, archivedAt, keptId))
  })

  http.post('/api/morvalen/sessions/unarchive', async (context) => {
    const { ids } = await readBody(context.req.raw, unarchiveRequest)
    return answerJson(await restore(ids))
  })

  http.post('/api/morvalen/sessions/:id/metadata', async (context) => {
    const sessionId = context.req.param('id')
    const { patch, goalId } = await readBody(context.req.raw, metadataPatch)
    // Asked before anything is written, so an unknown id leaves no trace in the book.
    const session = await readSession(openCode, sessionId)
    if (!session) throw new HttpFailure(404, 'This session was not found.', { code: 'gone' })
    book.noteDirectory(sessionId, session.location.directory)
    return answerJson({ metadata: await book.patchMetadata(sessionId, patch, goalId) })
  })
}

/** Sessions also come, move and go without this server: by the agent itself, or by another program. */
async function keepUp(book: SessionArchive, openCode: OpenCodeLink, { type, data }: OpenCodeEvent): Promise<void> {
  const sessionId = data.sessionID as string
  if (type === 'session.deleted') await book.forget(sessionId)
  if (type === 'session.revert.committed') await unpinLost(book, openCode, sessionId)
  // The events that carry a location are the two that pass this line; reading it from another
  // would throw.
  if (type !== 'session.created' && type !== 'session.moved') return
  book.noteDirectory(sessionId, (data.location as { directory: string }).directory)
}

/** Only OpenCode knows which messages went: their ids say nothing about their order. */
async function unpinLost(book: SessionArchive, openCode: OpenCodeLink, sessionId: string): Promise<void> {
  // A function, because pins are read twice: they may change while OpenCode is being asked.
  const readPins = () => (book.metadata(sessionId) as { morvalen?: MorvalenMetadata }).morvalen?.context_obligatory_messages ?? []
  const lost = new Set<string>()
  // An unknown message counts as lost. Any other failure rejects, and then no pin is removed.
  const look = async (id: string) =>
    (await readIfKnown(openCode, `${sessionPath(sessionId)}/message/${encodeURIComponent(id)}`)) ?? lost.add(id)
  await Promise.all(readPins().map(({ id }) => look(id)))
  if (lost.size === 0) return
  // Filters the pins as they are now. With m1 and m2 pinned at first, m2 lost and m3 pinned
  // meanwhile, m1 and m3 remain.
  const kept = readPins().filter(({ id }) => !lost.has(id))
  // Null takes the key out of the metadata when no pin is left.
  await book.patchMetadata(sessionId, { morvalen: { context_obligatory_messages: kept.length > 0 ? kept : null } })
}
