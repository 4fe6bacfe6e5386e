import { tmpdir } from 'node:os'
import { z } from 'zod'
import { paceOf } from '../catalog/demonstration-models'
import type { Core } from '../core'
import { eventStream } from '../events/event-stream'
import { generateText } from '../generate/generate-text'
import { writeTour } from '../generate/write-tour'
import { ApiError } from '../http/errors'
import { readInput } from '../http/input'
import { ascendingId } from '../ids'
import type { AgentRoutes } from '../kernel'
import { pause } from '../runs/typing'
import { modelRef } from './prompt-schemas'

/** In milliseconds: long enough to watch how a model writes one. */
const tourTime = 5_000

/** The small groups: the service itself, places, projects, the event stream, one-off texts. */
export function serviceRoutes(routes: AgentRoutes, core: Core): void {
  const { hub, locations, projects, book } = core

  routes.get('/api/info', (context) =>
    context.json({ version: core.version, pid: process.pid, urls: [core.url()], paths: { tmp: tmpdir() } }),
  )

  routes.get('/api/location', async (context) => context.json(await locations.ofRequest(context.req.raw)))
  routes.get('/api/project', async (context) => context.json(await projects.list(book.records())))

  routes.get('/api/debug/location', (context) => context.json(locations.loaded()))
  routes.delete('/api/debug/location', (context) => {
    locations.evict(locations.directoryOf(context.req.raw))
    return context.body(null, 204)
  })

  // The first address is the older one.
  routes.on('POST', ['/api/experimental/generate', '/api/experimental/generate/text'], async (context) => {
    const { prompt, model } = await readInput(context, z.object({ prompt: z.string(), model: modelRef.optional() }))
    const complaint = model && (await core.kernel.catalog.providerComplaint(model.providerID))
    if (complaint) throw new ApiError('ServiceUnavailableError', complaint)
    const tour = writeTour(prompt)
    if (tour) await pause(tourTime * (model ? paceOf(model).waits : 1), context.req.raw.signal)
    return context.json({ data: { text: tour ?? generateText(prompt) } })
  })

  routes.get('/api/event', (context) =>
    eventStream(context.req.raw, (writer) => {
      writer.send(JSON.stringify({ id: ascendingId('evt'), created: Date.now(), type: 'server.connected', data: {} }))
      // What titles and summaries cost stands in the log only; the sum has an event of its own.
      return hub.listen((event, json) => event.type !== 'session.usage.recorded' && writer.send(json))
    }),
  )
}
