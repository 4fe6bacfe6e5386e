/*
 * Serves permission requests over HTTP: they are listed by directory or session, opened for an
 * agent of a session, and answered. Saved permissions can be listed and removed. The handlers keep
 * no state; they check the input and pass it to `permissions`. A caller that opens a request gets
 * its id back and the reply address takes that id.
 */
import type { Context } from 'hono'
import { z } from 'zod'
import type { Core } from '../core'
import { pathPart, readInput } from '../http/input'
import type { AgentRoutes } from '../kernel'
import { askerOf } from '../sessions/run'
import { metadata } from './prompt-schemas'

export function permissionRoutes(routes: AgentRoutes, core: Core): void {
  const { permissions, sessions, locations } = core
  const { catalog } = core.kernel
  const load = (context: Context) => sessions.require(pathPart(context, 'sessionID'))

  routes.get('/api/permission/request', async (context) => {
    const { directory } = await locations.ofRequest(context.req.raw)
    return context.json({ location: { directory }, data: permissions.ofDirectory(directory) })
  })

  routes.get('/api/permission/saved', (context) => context.json({ data: permissions.saved(context.req.query('projectID')) }))

  routes.delete('/api/permission/saved/:id', async (context) => {
    await permissions.removeSaved(pathPart(context, 'id'))
    return context.body(null, 204)
  })

  const creation = z.object({
    id: z.string().startsWith('per').optional(),
    action: z.string(),
    resources: z.array(z.string()),
    save: z.array(z.string()).optional(),
    metadata: metadata.optional(),
    source: z.object({ type: z.literal('tool'), messageID: z.string(), id: z.string() }).optional(),
    agent: z.string().optional(),
  })
  routes.post('/api/session/:sessionID/permission', async (context) => {
    // The agent is split off because it only picks the asker; `request` keeps what describes the
    // request itself.
    const { agent: agentID, ...request } = await readInput(context, creation)
    const { info } = await load(context)
    const agents = await catalog.agents(info.location.directory)
    // The agent named in the body comes first, then the session's own. An id that matches no entry
    // falls back to the first agent, so the error below needs an empty list.
    const agent = agents.find((entry) => entry.id === (agentID ?? info.agent)) ?? agents[0]
    if (!agent) throw new Error('There is no agent')
    const asker = askerOf(info, agent)
    const effect = permissions.effect(asker, request.action, request.resources)
    // Only the effect 'ask' opens a request. Any other effect is already the decision: the caller
    // still gets an id, but there is nothing to reply to.
    return context.json({ data: { id: effect === 'ask' ? permissions.open(asker, request) : permissions.newId(request.id), effect } })
  })

  routes.get('/api/session/:sessionID/permission', async (context) =>
    context.json({ data: permissions.ofSession((await load(context)).id) }),
  )

  const answer = z.object({ decision: z.enum(['once', 'always', 'reject']), message: z.string().optional() })
  routes.post('/api/session/:sessionID/permission/:requestID/reply', async (context) => {
    const { decision, message } = await readInput(context, answer)
    await permissions.reply((await load(context)).id, pathPart(context, 'requestID'), decision, message)
    return context.body(null, 204)
  })
}
