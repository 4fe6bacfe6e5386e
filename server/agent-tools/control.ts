/*
 * Lets an agent list sessions, open a file beside the conversation or start a session. A started
 * session takes its folder, agent and rules from the caller's. `reportEnd` then waits for the end
 * of its first run and posts the last answer to the caller as a synthetic message. An agent whose
 * call can't be found may list and open, but not start, since there is nothing to take the rules
 * from.
 */
import { stat } from 'node:fs/promises'
import { resolve } from 'node:path'
import type { SessionInfo, SessionMessageInfo } from '@opencode/client'
import { z } from 'zod'
import { createSessionId } from '../../src/lib/message-id'
import { writePath } from '../files/paths'
import { askOpenCode } from '../opencode/ask-opencode'
import { assertReceiver } from '../opencode/sessions/receivers'
import type { Services } from '../services'
import { syncSessionKnowledge } from '../sessions/session-knowledge'
import { defineTool, type SessionCall } from './agent-tool'

const input = z.object({
  action: z.enum(['sessions', 'start', 'open-file']),
  prompt: z.string().optional().describe('start: what the new session is to do'),
  title: z.string().optional(),
  model: z
    .string()
    .regex(/^[^/]+\/.+$/)
    .optional()
    .describe('start: provider/model; yours by default'),
  path: z.string().optional().describe('open-file: a file in a folder that the user has open'),
})

const mostSessions = 50

export const control = defineTool({
  name: 'control',
  description:
    'Works the application around you. "sessions" lists the latest sessions. "start" begins a separate session that the user can follow, ' +
    'and answers its id at once; its result comes to you later as a message. "open-file" opens a file beside the conversation.',
  enabledBy: 'agentControlToolEnabled',
  input,
  async run(request, { services, findCall }) {
    if (request.action === 'sessions') return { sessions: await listSessions(services) }
    const call = await findCall()
    // The base for relative paths. Without a call, or when it names no folder, the workspace's
    // current one serves.
    const here = call?.directory ?? services.workspace.currentDirectory()
    if (request.action === 'open-file') return openFile(services, request.path, here, call?.sessionID)
    if (!call)
      throw new Error(
        'Nobody can tell which agent asks, and so what the new session may do. Call this tool by itself, not out of a script.',
      )
    return { sessionID: await startSession(services, request, call) }
  },
})

async function knownPath({ workspace }: Services, base: string, path: string): Promise<string> {
  // Resolved before it is checked: `../b/x` from `/a` is judged as `/b/x`. An absolute path
  // ignores the base.
  const absolute = resolve(base, path)
  if (!(await workspace.contains(absolute))) throw new Error(`${absolute} lies in no folder that the user has open.`)
  return absolute
}

async function openFile(services: Services, path: string | undefined, here: string, sessionId?: string): Promise<{ ok: true }> {
  if (!path?.trim()) throw new Error('path is required')
  const absolute = await knownPath(services, here, path)
  // A path that doesn't exist counts as no file, just as a folder does.
  const isFile = await stat(absolute).then(
    (found) => found.isFile(),
    () => false,
  )
  if (!isFile) throw new Error(`${absolute} is no file.`)
  const properties = { path: writePath(absolute), directory: writePath(here), sessionId }
  services.stream.publish({ type: 'morvalen:file-open-request', properties }, here)
  return { ok: true }
}

/**
 * With a body it posts, without one it leaves the request to the defaults of `askOpenCode`. The
 * result is undefined when no answer comes back, whatever type the caller names.
 */
async function ask<Data>({ openCode }: Services, path: string, body?: object): Promise<Data> {
  const answer = await askOpenCode<{ data: Data } | undefined>(openCode, `/api/session${path}`, body && { method: 'POST', body })
  return answer?.data as Data
}

async function listSessions(services: Services) {
  // Archived sessions are filtered out after the limit has been applied, so the list can be
  // shorter than 50.
  const sessions = await ask<SessionInfo[]>(services, `?limit=${mostSessions}&order=desc&parentID=null`)
  return sessions
    .filter((session) => !services.sessions.isArchived(session))
    .map(({ id, title, location, time }) => ({ id, title, directory: location.directory, updatedAt: new Date(time.updated).toISOString() }))
}

/** With the agent and rules and in the folder of its caller: it may do no more than that one. */
async function startSession(services: Services, request: z.output<typeof input>, call: SessionCall): Promise<string> {
  const { prompt: text, title } = request
  if (!text?.trim()) throw new Error('prompt is required')
  const caller = await ask<SessionInfo>(services, `/${call.sessionID}`)
  // Splits at the first slash: `a/b/c` gives provider `a` and model `b/c`. Without a model both
  // stay undefined, and the caller's model is taken with its variant.
  const [, providerID, modelID] = /^([^/]+)\/(.+)$/.exec(request.model ?? '') ?? []
  const ofCaller = caller.model && { providerID: caller.model.providerID, modelID: caller.model.id, variant: caller.model.variant }
  const model = providerID && modelID ? { providerID, modelID } : ofCaller

  // The id is made here and not by OpenCode, so that listening can begin before the session exists
  // and even a very short run is noticed.
  const id = createSessionId()
  const stopListening = reportEnd(services, { id, title }, call.sessionID)
  await services.prompts
    .start({
      id,
      directory: caller.location.directory,
      title,
      permissions: caller.permissions,
      prompt: { text, isOfAgent: true, model, agent: caller.agent },
    })
    .catch((error: unknown) => {
      // No end will come for a session that has not started, and the listener would stay for good.
      stopListening()
      throw error
    })
  return id
}

/**
 * Events that are missing here don't end a run: the listener passes over them.
 */
const stateAfter: Record<string, string> = {
  'session.execution.succeeded': 'completed',
  'session.execution.failed': 'error',
  'session.execution.interrupted': 'cancelled',
  'session.deleted': 'cancelled',
}

/** Tells the session that started another one how its first run has ended. Answers how to call that off. */
function reportEnd(services: Services, { id: sessionID, title }: { id: string; title?: string }, callerID: string): () => void {
  /** Rejects where nobody is there to go on. */
  async function prepareCaller(): Promise<void> {
    // While it is still at work, the result is a part of what its agent was lent for.
    if ((await services.activity.stateOf(callerID)) === 'resting') await services.routing.returnAgent(callerID)
    // A failed sync doesn't hold the result back. The check of the receiver after it does reject,
    // and then the caller isn't woken.
    await syncSessionKnowledge(services, callerID).catch(() => {})
    await assertReceiver(services.openCode, await ask<SessionInfo>(services, `/${callerID}`))
  }
  async function report(state: string): Promise<void> {
    // Newest first, so `find` gives the last message of the assistant among the ten. When they
    // can't be read, as may happen after a deletion, the result is empty.
    const newest = await ask<SessionMessageInfo[]>(services, `/${sessionID}/message?order=desc&limit=10`).catch(() => null)
    const last = newest?.find((message) => message.type === 'assistant')
    // An error's message goes before any text. Otherwise the text parts are joined with blank
    // lines, and tool calls are left out.
    const result = last?.error?.message ?? last?.content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n\n') ?? ''
    // Turns a rejection into false: the message is sent either way, and this only has a say in
    // whether the caller resumes.
    const isPresent = await prepareCaller().then(
      () => true,
      () => false,
    )
    await ask(services, `/${callerID}/synthetic`, {
      text: `<morvalen-session id="${sessionID}" state="${state}">\n${result}\n</morvalen-session>`,
      description: 'Result of a session that you started',
      metadata: { source: 'morvalen-session', sessionID, state, title },
      // Without its provider or agent another one would wake up. Its user's next prompt brings the result along.
      resume: state !== 'cancelled' && isPresent,
    })
  }
  const stop = services.openCode.onEvent(({ type, data }) => {
    const state = data.sessionID === sessionID ? stateAfter[type] : undefined
    if (!state) return
    // Stops before reporting, so that one end is reported at most: a deletion after a success
    // sends no second message.
    stop()
    // Nobody awaits the report, so a failure has to be caught here.
    report(state).catch((error: unknown) => services.log.warn('agent-tools', 'The result of a session could not be passed on', error))
  })
  return stop
}
