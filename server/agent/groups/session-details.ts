/*
 * Serves the parts of a session that are not its messages: the diff, the inbox, instruction
 * entries, environment variables and the event log. Handlers load the session first or after
 * checking the body, and those that change the inbox or the entries wait for `flushed` before they
 * answer, so a failed write reaches the caller. The log route joins stored events with live ones
 * in a single stream.
 */
import type { Context } from 'hono'
import { z } from 'zod'
import type { Core } from '../core'
import type { WireEvent } from '../events/event-hub'
import { eventStream } from '../events/event-stream'
import { ApiError } from '../http/errors'
import { pathPart, queryFlag, queryNumber, readInput } from '../http/input'
import type { AgentRoutes } from '../kernel'
import { readSessionEvents } from '../sessions/stored-session'
import { diffTurns } from '../sessions/turn-diff'

const largestEntry = 8 * 1024
/**
 * The first character has to be a letter or a digit, so `a.b` passes and `.a` does not.
 */
const entryKey = /^[a-z0-9][a-z0-9._-]*$/

/** What a session is made of besides its messages: changed files, inbox, instructions, variables, log. */
export function sessionDetailRoutes(routes: AgentRoutes, core: Core): void {
  const { sessions, scheduler, snapshots, hub } = core
  const load = (context: Context) => sessions.require(pathPart(context, 'sessionID'))

  routes.get('/api/session/:sessionID/diff', async (context) => {
    const { from, to } = context.req.query()
    const range = { from, to, context: queryNumber(context, 'context', { from: 0 }) }
    return context.json({ data: await diffTurns(await load(context), range, snapshots) })
  })

  routes.get('/api/session/:sessionID/inbox', async (context) => context.json({ data: (await load(context)).state.inbox }))

  routes.delete('/api/session/:sessionID/inbox/:inboxID', async (context) => {
    const session = await load(context)
    scheduler.cancel(session, pathPart(context, 'inboxID'))
    await session.flushed()
    return context.body(null, 204)
  })

  const entries = '/api/experimental/session/:sessionID/instructions/entries'
  routes.get(entries, async (context) => {
    const { state } = await load(context)
    return context.json({ data: Object.entries(state.entries).map(([key, value]) => ({ key, value })) })
  })

  routes.put(`${entries}/:key`, async (context) => {
    const { value } = await readInput(context, z.object({ value: z.json() }))
    const key = pathPart(context, 'key')
    if (!entryKey.test(key))
      throw new ApiError('InvalidRequestError', 'A key has small letters, digits, ".", "_" and "-"', { field: 'key' })
    // Counted in bytes of the JSON text, not in characters: the value "é" has 4, two quotes and
    // two bytes of UTF-8.
    const actualBytes = Buffer.byteLength(JSON.stringify(value))
    if (actualBytes > largestEntry) {
      const message = `An instruction entry may have ${largestEntry} bytes`
      throw new ApiError('InstructionEntryValueTooLargeError', message, { actualBytes, maxBytes: largestEntry })
    }
    const session = await load(context)
    // Nothing is awaited between reading the entries and setting them. An await in between could
    // lose an entry that another request adds meanwhile.
    session.setEntries({ ...session.state.entries, [key]: value })
    await session.flushed()
    return context.body(null, 204)
  })

  routes.delete(`${entries}/:key`, async (context) => {
    const session = await load(context)
    // JSON has no undefined, so undefined means that the key was not there. An entry with the
    // value null is still removed.
    const { [pathPart(context, 'key')]: removed, ...rest } = session.state.entries
    if (removed !== undefined) session.setEntries(rest)
    await session.flushed()
    return context.body(null, 204)
  })

  routes.put('/api/session/:sessionID/environment', async (context) => {
    const { variables } = await readInput(context, z.object({ variables: z.record(z.string(), z.string()) }))
    sessions.setEnvironment((await load(context)).id, variables)
    return context.body(null, 204)
  })

  routes.get('/api/experimental/session/:sessionID/log', async (context) => {
    const session = await load(context)
    // Without `after` the stream starts at -1, which lets the event with seq 0 through. With
    // `after=5` the first one sent is 6.
    const after = queryNumber(context, 'after', { from: 0 }) ?? -1
    const follow = queryFlag(context, 'follow')

    return eventStream(context.req.raw, (writer) => {
      // Events that arrive while the file is read follow after it, each of them once.
      let sent = after
      // An array while the stored events are being read, null once live events may go straight
      // out.
      let live: WireEvent[] | null = []
      const send = (event: WireEvent) => {
        // Events without `durable` have no place in the log. The comparison also drops repeats: if
        // event 7 came from the file and waits in `live` too, `sent` is already 7 and it is
        // skipped.
        if (!event.durable || event.durable.seq <= sent) return
        sent = event.durable.seq
        writer.send(JSON.stringify(event))
      }
      // Listening has to start before the read, or events that arrive during it would be lost.
      const stop = hub.listen((event) => {
        if (event.durable?.aggregateID !== session.id) return
        if (live) live.push(event)
        else send(event)
      })
      void readSessionEvents(session)
        .then((events) => {
          events.forEach(send)
          // This is the last stored event, even when `after` kept it from being sent. An empty log
          // gives no `seq`.
          const newest = events.at(-1)?.durable?.seq
          writer.send(JSON.stringify({ type: 'log.synced', aggregateID: session.id, ...(newest !== undefined && { seq: newest }) }))
          if (!follow) return writer.close()
          // The waiting events are sent and the array is dropped in one go, without an await, so
          // no new event can slip in between and get stuck or out of order.
          live?.forEach(send)
          live = null
        })
        .catch(() => writer.close())
      return stop
    })
  })
}
