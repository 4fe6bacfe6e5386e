/*
 * Runs the whole report against a stubbed browser and network. The first test puts private strings
 * into health answers, failed requests, session errors, the console and request headers, then
 * checks that the last text holds the failures but none of those strings. The second looks at the
 * texts told along the way, with a network that fails and with an abort.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { createTestBrowser } from '../../../shell/test-browser'

/**
 * None of these may occur in a finished report. All but the proxy key are part of the text below;
 * that one comes in through the request headers.
 */
const secrets = [
  'sk-live-Hidden7Hidden8Hidden9',
  'ghp_Hidden7Hidden8Hidden9Hidden7',
  'hidden-password',
  'hidden-token',
  'hidden-proxy-key',
  'hidden-host',
  'hidden.example.com',
  '10.20.30.40',
  'hidden-ada',
]
/**
 * Holds private strings in several forms that an error message can carry: an assignment, a URL
 * with user and query, a bare address, a home folder, an unknown host and a header.
 */
const everything =
  `api_key=${secrets[0]} failed at https://${secrets[2]}:${secrets[3]}@${secrets[6]}/x?token=${secrets[3]} by 10.20.30.40, ` +
  `${secrets[1]} in /home/hidden-ada/shop, getaddrinfo ENOTFOUND hidden-host, Authorization: Bearer hidden-token`

type Answer = (path: string) => Response | Promise<Response>

async function openWindow(apiBaseUrl: string, answer: Answer) {
  createTestBrowser().openWindow()
  Object.assign(document, { getElementsByTagName: () => [], documentElement: {} })
  vi.stubGlobal('location', new URL(`${apiBaseUrl}/`))
  vi.stubGlobal('navigator', { userAgent: 'Test (Macintosh)', languages: ['en'] })
  // Answers go by the path alone, so the same path with another query gets the same answer.
  vi.stubGlobal('fetch', async (address: string) => answer(new URL(address, apiBaseUrl).pathname))
  // Imported only now, when the globals are in place, because a module may read them while it
  // loads.
  const { setRuntimeEndpoint } = await import('../../../runtime/endpoint')
  setRuntimeEndpoint({ apiBaseUrl, clientToken: 'hidden-token', requestHeaders: { 'x-proxy': 'hidden-proxy-key' } })
  const { collectReport } = await import('./collect-report')
  const { runtimeFetch } = await import('../../../runtime/request')
  const texts: string[] = []
  // Without an argument the signal never aborts, so the run goes on to its last text.
  const collect = (signal = new AbortController().signal) => collectReport((text) => texts.push(text), signal)
  return { texts, collect, runtimeFetch, setRuntimeEndpoint }
}

afterEach(() => vi.unstubAllGlobals())

const time = '2026-01-01T10:00:00.000Z'
const health = {
  serverId: 'one',
  isOpenCodeReady: false,
  openCodeRunning: false,
  openCodeAuthSource: 'environment',
  lastOpenCodeError: everything,
  lastManagedOpenCodeProcess: { pid: 7, exitCode: 1, stderrTail: `first\n${everything}` },
  lastOpenCodeLaunchDiagnostics: {
    launchedAt: time,
    binary: '/home/hidden-ada/opencode',
    args: ['--api-key', 'hidden-password'],
    cwd: everything,
  },
}

function answerWithSecrets(path: string): Response {
  if (path === '/health') return Response.json(health)
  if (path === '/api/system/info') return Response.json({ morvalenVersion: '7.8.9', port: 1, tunnelUrl: 'https://hidden.example.com' })
  if (path === '/api/diagnostics/local-files') {
    const event = { at: Date.parse(time), source: 'server/git', action: 'A pull failed', detail: everything }
    // The second event is no record at all and has to be left out on the way, without taking the
    // first one with it.
    return Response.json({ events: [event, 'broken'], coverage: [{ source: everything, status: 'read' }] })
  }
  // Thrown inside the async stub, this becomes a rejected fetch, as when a server gives no answer.
  if (path === '/api/config') throw new TypeError(everything)
  if (path === '/api/agent') return new Response(everything, { status: 502, headers: { 'content-type': 'text/html' } })
  // One private string is a property name here, so covering values alone would not be enough.
  return Response.json({ [secrets[0]!]: everything, version: '2.1.0' })
}

test.each(['http://localhost:4780', 'https://hidden-host'])(
  'the report of %s holds what failed, and no secret of those that lie everywhere',
  async (server) => {
    const { texts, collect, runtimeFetch } = await openWindow(server, answerWithSecrets)
    const { recordSessionError } = await import('../../../sync/activity/session-errors')
    const { recordRejectedSend } = await import('../../../sessions/sending/rejected-sends')
    const { recordConsoleCall } = await import('../capture/capture-console')
    // All this is recorded before collecting, because the report reads session errors, rejected
    // sends and failed requests once, at its start.
    recordSessionError('ses_1', '/home/hidden-ada/shop', { name: 'ProviderError', message: everything, responseBody: everything }, 5)
    recordRejectedSend({
      sessionId: 'ses_1',
      messageId: 'msg_1',
      directory: '/home/hidden-ada',
      ambiguous: true,
      confirmationChecked: false,
      reason: everything,
    })
    recordConsoleCall('error', everything, new TypeError(everything))
    // This path is longer than /api/agent and so gets the ordinary answer. The next request
    // rejects, and only its trace in the log matters.
    await runtimeFetch(`/api/agent/${secrets[1]}?key=hidden-password`).catch(() => {})
    await runtimeFetch('/api/config').catch(() => {})
    await collect()

    // The last text is the one with the export, which is added when all have answered.
    const report = texts.at(-1)!
    for (const secret of secrets) expect(report).not.toContain(secret)
    for (const found of [
      'Morvalen version: 7.8.9',
      'OpenCode version: 2.1.0',
      'ProviderError: api_key',
      'status=transport ambiguous',
      'GET /api/config no answer',
      '- pid: 7 exit=1',
      '- agents: fail status=502',
      '~/shop',
      'OpenCode auth source: environment',
    ])
      expect(report).toContain(found)
    // Local files are asked for only when the server is on this device. The two events must also
    // stand in this order.
    if (server.includes('localhost'))
      expect(report).toMatch(/A pull failed[\s\S]*turn failed session=session-1 directory=directory-1 type=ProviderError/)
  },
)

test('the report is there at once, also when nobody answers, and belongs to one server', async () => {
  const { texts, collect } = await openWindow('http://localhost:4780', () => Promise.reject(new TypeError('Failed to fetch')))
  const collecting = collect()
  // Nothing is awaited before this line, so it holds only if the first text is told synchronously.
  expect(texts[0]).toContain('Morvalen version: (no answer yet)')
  await collecting
  expect(texts.at(-1)).toContain('Morvalen version: (the server does not answer)')
  expect(texts.at(-1)).toContain('[server] health probe failed')

  const stopped = new AbortController()
  const broken = collect(stopped.signal)
  stopped.abort()
  // Taken after the abort, so the first text of this second run is already counted and nothing may
  // follow it.
  const { length } = texts
  await broken
  expect(texts).toHaveLength(length)
})
