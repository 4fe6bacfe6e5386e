import {
  browserDriverHeader,
  eventStreamPath,
  longestHealthWait,
  messageStreamPath,
  type OpenCodeCompatibility,
} from '../../src/contract/opencode'
import { requestDirectory } from '../http/directory'
import { HttpFailure } from '../http/failure'
import type { Room, Services } from '../services'
import { canInstallOpenCode } from './install/install-opencode'
import type { OpenCodeLink } from './link/open-code-link'
import { playsDemonstration } from './plays-demonstration'
import { Proxy } from './proxy'
import { enterRoutedCalls } from './sessions/routed-calls'
import { enterSessionCalls } from './sessions/session-calls'
import { initializeRepository } from './vcs-init'
import { minimumVersion } from './versions'

/** An OpenCode at work may take its time. One that is gone refuses at once. */
const longestHealthCheck = 10_000
const fresh = { 'cache-control': 'no-store' }

/** The message stream, and every call that goes on to OpenCode. It takes whatever no other room knows, so it comes last. */
export const openCodeRoom: Room<'stream'> = (routes, services) => {
  const { http, socket } = routes
  const { openCode, folders, workspace, stream } = services
  const proxy = new Proxy(openCode, workspace)

  /** A window that comes back takes OpenCode to be there as well. */
  const tellIfAway = () => openCode.state().ready || stream.publish({ type: 'morvalen:opencode-away', properties: {} })

  socket(messageStreamPath, (window, { url: { searchParams: query } }) => {
    stream.follow(window, query.get('lastEventId'), query.get('bundles') === 'true', query.get('browser') === '1')
    tellIfAway()
  })
  // A text that is read must not overtake its own pieces: the window would take them for new ones.
  http.use('/api/session/*', async (_context, next) => {
    await next()
    stream.sendBundles()
  })
  http.get(eventStreamPath, ({ req }) => {
    const headers = { 'content-type': 'text/event-stream', 'cache-control': 'no-store', 'x-accel-buffering': 'no' }
    const events = stream.open(req.header(browserDriverHeader) !== undefined)
    tellIfAway()
    return new Response(events, { headers })
  })

  http.get('/api/opencode/health', async (context) => {
    const wait = Math.min(Number(context.req.query('wait')) || 0, longestHealthWait)
    if (wait > 0) await openCode.waitUntilReady(wait)
    return context.json({ healthy: await checkHealth(openCode) }, 200, fresh)
  })
  http.get('/api/opencode/compatibility', (context) => context.json(describeCompatibility(services), 200, fresh))

  http.post('/api/vcs/init', async ({ req }) => {
    await initializeRepository(requestDirectory(req.raw) ?? workspace.currentDirectory(), services)
    return new Response(null, { status: 204 })
  })

  http.delete('/api/debug/location', async ({ req }) => {
    await folders.release(requestDirectory(req.raw) ?? workspace.currentDirectory())
    return new Response(null, { status: 204 })
  })

  enterSessionCalls(routes, services, proxy)
  enterRoutedCalls(routes, services, proxy)
  http.all('/api/morvalen/*', (context) => context.notFound())
  http.all('/api/*', ({ req }) => proxy.passOn(req.raw))
}

/** Rejects with the status that tells a window that the process behind the server can't be reached. */
async function checkHealth(openCode: OpenCodeLink): Promise<boolean> {
  const { running, ready } = openCode.state()
  if (running && !ready) return false
  try {
    return (await openCode.request('/api/info', { signal: AbortSignal.timeout(longestHealthCheck) })).ok
  } catch (error) {
    const isTooSlow = (error as Error).name === 'TimeoutError'
    throw isTooSlow
      ? new HttpFailure(504, 'OpenCode takes too long to answer.', { code: 'opencode-slow' })
      : new HttpFailure(502, 'OpenCode is not running.', {
          code: 'opencode-stopped',
        })
  }
}

function describeCompatibility({ environment, openCode }: Services): OpenCodeCompatibility {
  const { ready, version, history } = openCode.state()
  const found = { version: version ?? undefined, canInstall: canInstallOpenCode(environment) }
  if (playsDemonstration({ environment, openCode })) return { state: 'compatible', installation: 'bundled', ...found }
  const isTooOld = history?.lastOpenCodeHealthFailure?.class === 'incompatible'
  const state = ready ? 'compatible' : isTooOld ? 'incompatible' : 'unavailable'
  const binary = history?.lastOpenCodeLaunchDiagnostics?.binary
  return { state, installation: binary ? 'local' : 'external', binary, ...found, minimumVersion }
}
