/*
 * Stands between the windows and OpenCode for calls about sessions: most requests are passed on by
 * the proxy, and the answer is changed on its way back. Session records go through one completion
 * step that adds the project's root and what this server keeps about the session. Message pages
 * gain waiting prompts and tool results, and lose long outputs and files for windows that ask for
 * that. Creating and forking write metadata under the id OpenCode has just given, so they need its
 * answer first; they read a clone, because a body can be read only once.
 */
import type { SessionInboxInfo, SessionInfo, SessionMessageInfo, SessionMessagesResponse, SessionsResponse } from '@opencode/client'
import { z } from 'zod'
import { partShellsHeader, sentFilePath, type SessionAdditions } from '../../../src/contract/opencode'
import { addResultsToMessage } from '../../agent-tools/call-results'
import { readBody } from '../../http/body'
import { HttpFailure } from '../../http/failure'
import type { Routes, Services } from '../../services'
import { findCopies, metadataOfFork } from '../../sessions/fork-metadata'
import { readIfKnown, sessionPath } from '../ask-opencode'
import { sessionImportPath } from '../experimental-calls'
import { isJson, type Proxy } from '../proxy'
import { leaveOutOutputs } from './part-shells'
import { ProjectRoots } from './project-roots'
import { answerSentFile, leaveFilesOutOfInbox, leaveFilesOutOfMessage } from './sent-files'

/**
 * Loose, so that fields not named here still reach OpenCode.
 */
const newSession = z.looseObject({ metadata: z.record(z.string(), z.unknown()).optional() })

/** OpenCode's calls about sessions whose answers carry something of this server's, or that it has to know of. */
export function enterSessionCalls({ http }: Routes, { openCode, sessions, activity, routing, log }: Services, proxy: Proxy): void {
  // Shared by the routes below, so a root learned for one answer also serves the next.
  const projects = new ProjectRoots(openCode)

  async function complete(records: SessionInfo[]): Promise<(SessionInfo & SessionAdditions)[]> {
    // Has to be awaited before `get` is used below. It does not fail, so records still go out when
    // roots are unknown, just without `project`.
    await projects.learn(records.map((session) => session.projectID))
    return records.map((record) => {
      const worktree = projects.get(record.projectID)
      // Metadata in OpenCode's own record is dropped here, before this server completes the
      // session.
      const session = { ...record, metadata: {}, ...(worktree !== undefined && { project: { id: record.projectID, worktree } }) }
      return sessions.complete(session)
    })
  }

  /** Answers with one completed session record. Whatever else OpenCode says stays as it is. */
  async function completeOne(answer: Response): Promise<Response> {
    return changeAnswer(answer, async (body: { data?: Partial<SessionInfo> }) => {
      if (typeof body.data?.id !== 'string') return body
      const [data] = await complete([body.data as SessionInfo])
      return { ...body, data }
    })
  }

  /** A new session without its metadata would be another one than was asked for: it goes again when they can't be kept. */
  async function keepMetadata(answer: Response, metadata: Record<string, unknown>, goalObjective: string | null = null): Promise<void> {
    // A failed answer names no session that anything could be kept for.
    if (!answer.ok || Object.keys(metadata).length === 0) return
    const { data } = (await answer.clone().json()) as { data: SessionInfo }
    try {
      if (goalObjective !== null) await sessions.keepGoalObjective(data.id, goalObjective)
      await sessions.patchMetadata(data.id, metadata)
    } catch (error) {
      // A removal that fails is only logged, so that the caller still gets the error that made it
      // necessary.
      await openCode.request(sessionPath(data.id), { method: 'DELETE' }).catch((failure: unknown) => {
        log.warn('opencode', 'A session that could not be set up could not be removed again', failure)
      })
      throw error
    }
  }

  http.get('/api/session', async ({ req }) =>
    changeAnswer(await proxy.passOn(req.raw), async (page: SessionsResponse) => ({ ...page, data: await complete(page.data) })),
  )

  http.post('/api/session', async ({ req }) => {
    // The metadata is taken out of what OpenCode gets; keepMetadata stores it here once the
    // session has an id.
    const { metadata = {}, ...input } = await readBody(req.raw, newSession)
    const answer = await proxy.passOn(req.raw, JSON.stringify(input))
    await keepMetadata(answer, metadata)
    return completeOne(answer)
  })

  /** The copy would take an agent for its own that was only lent to the session. */
  async function returnAgentAtRest(id: string): Promise<void> {
    // In any other state the lent agent stays, and the copy is made with it.
    if ((await activity.stateOf(id)) === 'resting') await routing.returnAgent(id)
  }

  http.post('/api/session/:id/fork', async ({ req }) => {
    const id = req.param('id')
    await returnAgentAtRest(id).catch((error: unknown) =>
      log.warn('opencode', 'A session is copied with the agent that was lent to it', error),
    )
    // The agent has to be back before this call, since the copy is made here.
    const answer = await proxy.passOn(req.raw)
    if (!answer.ok) return answer
    const { data } = (await answer.clone().json()) as { data: SessionInfo }
    const metadata = sessions.metadata(id)
    const copies = await findCopies(openCode, metadata, id, data.id).catch((error: unknown) => {
      log.warn('opencode', 'A copied session names the messages of its source, and has lost its pinned ones', error)
      return undefined
    })
    await keepMetadata(answer, metadataOfFork(metadata, data.fork?.boundary, copies), sessions.goalObjective(id))
    return completeOne(answer)
  })

  http.post(sessionImportPath, async ({ req }) => completeOne(await proxy.passOn(req.raw)))
  http.get('/api/session/:id', async ({ req }) => completeOne(await proxy.passOn(req.raw)))

  http.delete('/api/session/:id', async ({ req }) => {
    const answer = await proxy.passOn(req.raw)
    // With 404 the session is already gone at OpenCode, so what is kept here goes too. After other
    // failures it may still exist and keeps its records.
    if (answer.ok || answer.status === 404) await sessions.forget(req.param('id'))
    return answer
  })

  /** What the agent has not taken up yet, the newest first. OpenCode need not list it among the session's messages. */
  async function listWaiting(sessionId: string): Promise<SessionMessageInfo[]> {
    // A failure gives an empty list, so that the page of messages still comes without the waiting
    // ones.
    const answer = await openCode.request(`${sessionPath(sessionId)}/inbox`).catch(() => null)
    if (!answer?.ok || !isJson(answer)) return []
    const { data } = (await answer.json()) as { data: SessionInboxInfo[] }
    // Items that are no messages fall out, and the order turns round: A, B from the inbox become
    // B, A.
    return data.flatMap((item) => messageOfInboxItem(item) ?? []).reverse()
  }

  http.get('/api/session/:id/inbox', async ({ req }) =>
    changeAnswer(await proxy.passOn(req.raw), (body: { data: SessionInboxInfo[] }) => ({
      ...body,
      data: body.data.map(leaveFilesOutOfInbox),
    })),
  )

  http.get('/api/session/:id/message', async ({ req }) => {
    // Waiting messages belong in front of the newest page only; on later pages or in ascending
    // order they would stand in the wrong place.
    const isNewest = req.query('cursor') === undefined && req.query('order') !== 'asc'
    const [answer, waiting] = await Promise.all([proxy.passOn(req.raw), isNewest ? listWaiting(req.param('id')) : []])
    return changeAnswer(answer, (page: SessionMessagesResponse) => {
      // Both lists are read at the same time, so a message on its way into the transcript can be
      // in both. Waiting m3, m2 and listed m2, m1 become m3, m2, m1, with the listed m2 kept.
      const listed = new Set(page.data.map(({ id }) => id))
      const messages = [...waiting.filter(({ id }) => !listed.has(id)), ...page.data.map(addResultsToMessage)]
      if (req.header(partShellsHeader) !== '1') return { ...page, data: messages }
      // The address left in place of a long file leads to the sentFilePath route below, which
      // finds it by session, message and position.
      return { ...page, data: leaveOutOutputs(messages).map((message) => leaveFilesOutOfMessage(message, req.param('id'))) }
    })
  })

  http.get(sentFilePath, async ({ req }) => {
    const { session = '', message = '', file } = req.query()
    // In this order, since a message moves from the inbox into the transcript.
    const waiting = (await listWaiting(session)).find(({ id }) => id === message)
    const path = `${sessionPath(session)}/message/${encodeURIComponent(message)}`
    const sent = waiting ?? (await readIfKnown<SessionMessageInfo>(openCode, path))
    // A `file` that is missing or no number becomes NaN, finds nothing and ends in the 404.
    const found = sent?.type === 'user' ? sent.files?.[Number(file)] : undefined
    if (!found) throw new HttpFailure(404, 'The session no longer has this file.')
    return answerSentFile(found)
  })

  // Outputs and files stay whole here, whatever partShellsHeader says.
  http.get('/api/session/:id/message/:messageId', async ({ req }) =>
    changeAnswer(await proxy.passOn(req.raw), (body: { data: SessionMessageInfo }) => ({ ...body, data: addResultsToMessage(body.data) })),
  )
}

function messageOfInboxItem({ id, time, ...item }: SessionInboxInfo): SessionMessageInfo | null {
  if (item.type !== 'user' && item.type !== 'synthetic') return null
  // The id stays, since the message page compares it with the listed ones. The payload's fields
  // move to the top level, where the sentFilePath route looks for `files`.
  return { id, type: item.type, time, ...item.payload } as SessionMessageInfo
}

/** Failures pass as they are, and so does an answer without content, as to a command. */
export async function changeAnswer<Body>(answer: Response, change: (body: Body) => unknown): Promise<Response> {
  if (!answer.ok || answer.status === 204 || !isJson(answer)) return answer
  const body = JSON.stringify(await change((await answer.json()) as Body))
  const headers = new Headers(answer.headers)
  // Length and etag belong to the old body; a content-length that was kept would no longer match
  // the new one.
  headers.delete('content-length')
  headers.delete('etag')
  return new Response(body, { status: answer.status, headers })
}
