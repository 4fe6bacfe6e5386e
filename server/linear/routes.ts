/*
 * Answers the requests below /api/linear by passing them to the workspaces, the sign-ins, the
 * preferences and the questions about issues. There are two rooms, one for the return from
 * Linear's page and one for the rest, and both get their objects from the same desk for the same
 * services. A handler checks its input against a schema and answers JSON, apart from the callback
 * and the pictures, which pass on a response as it is.
 */
import { z } from 'zod'
import {
  linearIssueQuerySchema,
  linearMappingChangeSchema,
  linearPreferencesSchema,
  linearQuerySchema,
  linearSessionSchema,
  linearStateChangeSchema,
  linearTokenSchema,
  linearWorkspaceRequestSchema,
} from '../../src/contract/linear'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { readQuery } from '../http/query'
import type { Room, Services } from '../services'
import { openWhenAsked } from '../storage/json-file'
import { listIssues, listStates, readIssue, setState } from './issues'
import { LinearPreferences } from './preferences'
import { callbackPath, LinearSignIns } from './sign-ins'
import { LinearWorkspaces } from './workspaces'

const path = '/api/linear'

/** Both rooms below work with the same sign-ins. */
const desks = new WeakMap<Services, ReturnType<typeof createDesk>>()

/**
 * Gives back a function that opens the desk, not the desk itself.
 */
function createDesk({ environment }: Services) {
  return openWhenAsked(async () => {
    // Opened first, because the sign-ins and the preferences both work on this one instance. With
    // two, a workspace added through a sign-in would be missing from the other's memory.
    const workspaces = await LinearWorkspaces.open(environment)
    return {
      workspaces,
      signIns: new LinearSignIns(environment, workspaces),
      preferences: await LinearPreferences.open(environment.dataDirectory, workspaces),
    }
  })
}

function openDesk(services: Services) {
  // Nothing is awaited between looking up and storing, so two first requests at the same time
  // still share one desk. The weak map lets a desk go together with its services.
  const desk = desks.get(services) ?? createDesk(services)
  desks.set(services, desk)
  return desk()
}

/** Linear leads browsers here that may have no sign-in of this server. The one-time state in the address speaks for them. */
export const linearCallbackRoom: Room = ({ http }, services) => {
  http.get(callbackPath, async ({ req }) => (await openDesk(services)).signIns.finish(req.raw))
}

/** Issues at Linear. */
export const linearRoom: Room = ({ http }, services) => {
  // Called inside the handlers, so setting up the room opens no file.
  const open = () => openDesk(services)

  // This route asks Linear about each workspace. The other routes for signing in and out answer
  // with the status as it is held.
  http.get(`${path}/auth/status`, async () => answerJson(await (await open()).workspaces.check()))
  http.post(`${path}/auth/start`, async ({ req }) => {
    const { origin } = await readBody(req.raw, z.object({ origin: z.string() }))
    return answerJson((await open()).signIns.begin(origin))
  })
  http.post(`${path}/auth/complete`, async ({ req }) => {
    // The page asks with the id of its flow until the answer is no longer pending.
    const { flowId } = await readBody(req.raw, z.object({ flowId: z.string() }))
    return answerJson((await open()).signIns.resultOf(flowId))
  })
  http.post(`${path}/auth/token`, async ({ req }) => {
    const { token } = await readBody(req.raw, linearTokenSchema)
    const { workspaces } = await open()
    // Only this code means that the key itself is bad. If Linear is away or busy, the key may well
    // be good.
    const isRefused = (error: unknown) => error instanceof HttpFailure && error.fields.code === 'AUTHENTICATION_REQUIRED'
    // No header could carry others.
    const isKey =
      /^[\x21-\x7e]+$/.test(token) &&
      (await workspaces.add({ token }).then(
        () => true,
        (error: unknown) => {
          // Any other failure goes on unchanged, so that nobody is told to replace a working key.
          if (isRefused(error)) return false
          throw error
        },
      ))
    // An empty key, or one with spaces or characters beyond ASCII, ends here without a question to
    // Linear.
    if (!isKey) throw new HttpFailure(400, 'Linear doesn’t accept this key.', { code: 'INVALID_TOKEN' })
    return answerJson(workspaces.status())
  })
  http.post(`${path}/auth/activate`, async ({ req }) => {
    const { workspaceId } = await readBody(req.raw, linearWorkspaceRequestSchema)
    const { workspaces } = await open()
    // Throws 404 for a workspace that is no longer there, and then nothing changes.
    await workspaces.activate(workspaceId)
    return answerJson(workspaces.status())
  })
  http.delete(`${path}/auth`, async ({ req }) => {
    const { workspaceId } = await readBody(req.raw, linearWorkspaceRequestSchema)
    const { workspaces } = await open()
    // Removing a workspace that is gone already is no error; the answer is simply the present
    // status.
    await workspaces.remove(workspaceId)
    return answerJson(workspaces.status())
  })

  http.get(`${path}/issues`, async ({ req }) =>
    answerJson(await listIssues((await open()).workspaces, readQuery(req.raw, linearQuerySchema))),
  )
  http.get(`${path}/issue`, async ({ req }) => {
    const { id, urlKey, workspaceId: named } = readQuery(req.raw, linearIssueQuerySchema)
    const { workspaces } = await open()
    // An id wins over a key. The id that was found goes into the answer, so that later requests
    // can name it directly.
    const workspaceId = named ?? workspaces.findByKey(urlKey ?? '')
    return answerJson({ workspaceId, issue: await readIssue(workspaces, workspaceId, id) })
  })
  http.get(`${path}/states`, async ({ req }) => {
    // An empty team is turned away here, before anything is asked of Linear.
    const { workspaceId, teamId } = readQuery(req.raw, linearWorkspaceRequestSchema.extend({ teamId: z.string().min(1) }))
    return answerJson({ states: await listStates((await open()).workspaces, workspaceId, teamId) })
  })
  http.get(`${path}/picture`, async ({ req }) => {
    const { workspaceId, url } = readQuery(req.raw, linearWorkspaceRequestSchema.extend({ url: z.string() }))
    // The server fetches the picture with the key of the workspace, so the browser never holds
    // that key. The schema lets any string pass as an address; the choice of what may be fetched
    // is made further in.
    return (await open()).workspaces.readPicture(workspaceId, url)
  })
  http.post(`${path}/issue-state`, async ({ req }) => {
    const { workspaceId, ...change } = await readBody(req.raw, linearStateChangeSchema)
    return answerJson({ workspaceId, issue: await setState((await open()).workspaces, workspaceId, change) })
  })

  http.get(`${path}/mapping`, async ({ req }) => {
    const { workspaceId } = readQuery(req.raw, linearWorkspaceRequestSchema)
    return answerJson(await (await open()).preferences.readMapping(workspaceId))
  })
  http.put(`${path}/mapping`, async ({ req }) => {
    const change = await readBody(req.raw, linearMappingChangeSchema)
    const { preferences } = await open()
    await preferences.changeMapping(change)
    // Reading asks Linear for the teams. If that fails, the request fails although the change is
    // already kept.
    return answerJson(await preferences.readMapping(change.workspaceId))
  })
  http.get(`${path}/preferences`, async () => answerJson({ sessionComments: (await open()).preferences.sessionComments }))
  http.put(`${path}/preferences`, async ({ req }) => {
    const { sessionComments } = await readBody(req.raw, linearPreferencesSchema)
    await (await open()).preferences.setSessionComments(sessionComments)
    return answerJson({ sessionComments })
  })
  http.post(`${path}/session-started`, async ({ req }) => {
    // The answer is the same whether a comment was written, had been written before or isn't
    // wanted. Only a failure to write one shows.
    await (await open()).preferences.tellOfSession(await readBody(req.raw, linearSessionSchema))
    return answerJson({})
  })
}
