/*
 * Serves sessions as records: they are listed, created, imported, exported, forked, moved, renamed
 * and deleted here, and their messages are paged. The list and the single record come straight
 * from `book`, while most other handlers load the session first. Small changes follow one pattern:
 * check the body, load the session, change it or emit an event, then wait for `flushed` before
 * answering, so that a failed write is not reported as done.
 */
import type { SessionInfo } from '@opencode/client'
import type { Context } from 'hono'
import { z } from 'zod'
import type { Core } from '../core'
import { ApiError } from '../http/errors'
import { pathPart, queryFlag, queryNumber, readInput } from '../http/input'
import { largeJson } from '../http/large-json'
import type { AgentRoutes } from '../kernel'
import { listMessages } from '../sessions/message-list'
import { sanitizeTransfer } from '../sessions/sanitize-transfer'
import { selectAgent, selectModel } from '../sessions/select'
import { listSessions } from '../sessions/session-list'
import { locationRef, messageId, modelRef } from './prompt-schemas'

// Strict: a session must not be made with more rights, or elsewhere, than its maker believes.
const newSession = z.strictObject({
  id: z.string().optional(),
  title: z.string().optional(),
  agent: z.string().optional(),
  model: modelRef.optional(),
  location: locationRef.optional(),
})

// Both halves are read back from an export of the same kind. Only what the agent itself relies on is checked.
const transfer = z.object({
  info: z.looseObject({
    id: z.string(),
    cost: z.number(),
    tokens: z.looseObject({
      input: z.number(),
      output: z.number(),
      reasoning: z.number(),
      cache: z.object({ read: z.number(), write: z.number() }),
    }),
    time: z.looseObject({ created: z.number(), updated: z.number() }),
    location: locationRef,
  }),
  messages: z.array(z.looseObject({ id: messageId, type: z.string(), time: z.looseObject({ created: z.number() }) })),
  location: locationRef.optional(),
})

/** Sessions as records: listing, making, copying, changing and deleting them. */
export function sessionRecordRoutes(routes: AgentRoutes, core: Core): void {
  const { book, sessions, scheduler, locations } = core
  const load = (context: Context) => sessions.require(pathPart(context, 'sessionID'))

  // The raw search parameters are handed over; `listSessions` has to read and check them itself.
  routes.get('/api/session', (context) => context.json(listSessions(book.records(), new URL(context.req.url).searchParams)))

  routes.post('/api/session', async (context) => {
    const { location, ...input } = await readInput(context, newSession)
    // A directory in the body wins. The location of the request is only worked out when the body
    // names none.
    const directory = location?.directory ?? (await locations.ofRequest(context.req.raw)).directory
    return context.json({ data: await sessions.create({ ...input, directory }) })
  })

  routes.post('/api/experimental/session/import', async (context) => {
    const { location, ...data } = await readInput(context, transfer)
    // The schema checks fewer fields than the type has, hence the cast. The loose objects keep the
    // fields they do not know, so these reach the import unchecked.
    const imported = data as unknown as Parameters<typeof sessions.import>[0]
    // A location beside `info` overrides the one in the export, which lets a session be imported
    // into another directory.
    return context.json({ data: await sessions.import(imported, (location ?? data.info.location).directory) })
  })

  // Has to stay above the route with `:sessionID`. Routes are tried in the order they are added,
  // so `active` would otherwise be taken for a session id.
  routes.get('/api/session/active', (context) =>
    context.json({ data: Object.fromEntries(scheduler.active().map((id) => [id, { type: 'running' }])) }),
  )

  routes.get('/api/session/:sessionID', (context) => {
    const sessionID = pathPart(context, 'sessionID')
    // Only the record is needed, so the session is not loaded.
    return context.json({ data: requireRecord(book.record(sessionID), sessionID) })
  })

  routes.delete('/api/session/:sessionID', async (context) => {
    await sessions.remove(await load(context))
    return context.body(null, 204)
  })

  routes.get('/api/experimental/session/:sessionID/export', async (context) => {
    const { info, messages } = (await load(context)).state
    // The state holds more than these two parts; only they are exported, in the form that the
    // import takes back.
    return context.json({ data: queryFlag(context, 'sanitize') ? sanitizeTransfer({ info, messages }) : { info, messages } })
  })

  routes.post('/api/session/:sessionID/fork', async (context) => {
    // A missing `before` reaches `fork` as null. One sent as null ends the same way, because
    // `readInput` drops a null that the schema refuses.
    const { before = null } = await readInput(context, z.object({ before: messageId.optional() }))
    return context.json({ data: await sessions.fork(await load(context), before) })
  })

  routes.post('/api/session/:sessionID/agent', async (context) => {
    const { agent } = await readInput(context, z.object({ agent: z.string().min(1) }))
    const session = await load(context)
    selectAgent(session, agent)
    await session.flushed()
    return context.body(null, 204)
  })

  routes.post('/api/session/:sessionID/model', async (context) => {
    const { model } = await readInput(context, z.object({ model: modelRef }))
    const session = await load(context)
    selectModel(session, model)
    await session.flushed()
    return context.body(null, 204)
  })

  routes.patch('/api/session/:sessionID', async (context) => {
    const { title } = await readInput(context, z.strictObject({ title: z.string() }))
    const session = await load(context)
    // The same title again emits no event, so repeated requests do not add to the log.
    if (session.info.title !== title) session.emit('session.renamed', { title })
    await session.flushed()
    return context.body(null, 204)
  })

  // The shape is spread so that `directory` and `delivery` stand side by side in the body.
  const moveInput = z.object({ ...locationRef.shape, delivery: z.enum(['steer', 'queue']).optional() })
  routes.post('/api/session/:sessionID/move', async (context) => {
    const { directory, delivery = 'steer' } = await readInput(context, moveInput)
    await sessions.move(await load(context), directory, delivery)
    return context.body(null, 204)
  })

  routes.post('/api/session/:sessionID/view', async (context) => {
    // Negative numbers and fractions are refused here, before the number gets into an event.
    const { idle } = await readInput(context, z.object({ idle: z.number().int().nonnegative() }))
    const session = await load(context)
    session.emit('session.viewed', { idle })
    await session.flushed()
    return context.body(null, 204)
  })

  routes.get('/api/session/:sessionID/message', async (context) => {
    // Anything outside 1 to 200 is refused. A missing limit stays undefined and is left to
    // `listMessages`, as are `order` and `cursor`.
    const limit = queryNumber(context, 'limit', { from: 1, to: 200 })
    const { order, cursor } = context.req.query()
    const { state } = await sessions.requireForReading(pathPart(context, 'sessionID'))
    return largeJson(listMessages(state, { limit, order, cursor }))
  })
}

/**
 * Turns a missing record into the published error, so that the route never answers with `data:
 * null`.
 */
function requireRecord(record: SessionInfo | null, sessionID: string): SessionInfo {
  if (record) return record
  throw new ApiError('SessionNotFoundError', `There is no session ${sessionID}`, { sessionID })
}
