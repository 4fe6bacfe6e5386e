/*
 * Checks the link from createOpenCodeLink in both of its uses: connected to an OpenCode that
 * already runs at an address, and starting a program by itself. The first kind runs against
 * TestOpenCode servers whose streams and answers the tests steer, the second against real Node
 * processes that run a small script. Helpers and tests put their undoing on cleanUp, which is
 * worked off backwards after each test, so that a link closes before the server it is connected to
 * stops.
 */
import { spawn } from 'node:child_process'
import { createInterface } from 'node:readline'
import { once } from 'node:events'
import { tmpdir } from 'node:os'
import { delimiter } from 'node:path'
import { fileURLToPath } from 'node:url'
import { afterEach, describe, expect, it, vi } from 'vitest'
import type { Environment } from '../../environment'
import { eventually, TestOpenCode } from '../test-opencode'
import { createOpenCodeLink, type OpenCodeConnection } from './link'
import type { OpenCodeEvent } from './open-code-link'

const warnings: string[] = []
const log = { info: () => {}, warn: (_room: string, message: string) => void warnings.push(message) }
const cleanUp: (() => unknown)[] = []
afterEach(async () => {
  // Taking the steps out with splice keeps them from running again after the next test.
  for (const step of cleanUp.splice(0).toReversed()) await step()
  warnings.length = 0
})

/**
 * Without an address in the environment, the link starts a program itself. USER_TOKEN plays a
 * variable set by the user, which later tests look for in the program's environment and in its
 * error output.
 */
function connectTo(environment: Partial<Environment>, opencodeBinary = ''): OpenCodeConnection {
  const variables = { read: () => ({ USER_TOKEN: 'hush hush' }) }
  const settings = { read: () => ({ opencodeBinary }), change: async () => {} }
  const link = createOpenCodeLink({ environment: { openCodeUrl: null, ...environment } as Environment, log, variables, settings })
  cleanUp.push(() => link.close())
  return link
}

describe('a running OpenCode', () => {
  // Leaving out credentials, or passing undefined, gives the right ones, while null connects
  // without any. The default password comes from another instance that is never started, so it has
  // to be the same for each.
  async function start(
    credentials: Environment['openCodeCredentials'] = { user: 'opencode', password: new TestOpenCode().password },
    about?: TestOpenCode['about'],
  ) {
    // Without about nothing is assigned, and the server keeps its usual description of itself.
    const openCode = await Object.assign(new TestOpenCode(), about && { about }).start()
    cleanUp.push(() => openCode.stop())
    const link = connectTo({ openCodeUrl: openCode.address, openCodeCredentials: credentials })
    const events: OpenCodeEvent[] = []
    link.onEvent((event) => events.push(event))
    return { openCode, link, types: () => events.map((event) => event.type) }
  }

  it('hands on events however the stream is cut', async () => {
    const { openCode, link, types } = await start()
    await link.waitUntilReady(5_000)
    // JSON writes the line breaks in this text as escapes, so they don't end the event as a real
    // blank line would.
    const event = (type: string) => JSON.stringify({ id: 'evt', created: 1, type, data: { text: 'ü\n\n' } })
    // Holds a comment between two events, an event ended by CRLF, an id line to be passed over,
    // and an event whose JSON is spread over two data lines.
    const whole = `data: ${event('a')}\n\n: sign of life\n\ndata: ${event('b')}\r\n\r\nid: 7\ndata: {"type":"c",\ndata: "data":{}}\n\n`
    for (const character of whole) {
      openCode.write(character)
      // Lets the event loop go round between characters, so that the link has to put events
      // together from tiny pieces.
      await new Promise(setImmediate)
    }
    // Broken JSON may cost no more than its own event, and one write may hold several.
    openCode.write(`data: broken\n\ndata: ${event('d')}\n\ndata: ${event('e')}\n\n`)
    await eventually(types).toEqual(['a', 'b', 'c', 'd', 'e'])
  })

  it('tells of a gap when the events broke off, but not of the first connection', async () => {
    const { openCode, link, types } = await start()
    const gaps = vi.fn()
    // Notes how many events had been heard when the gap was told. The 1 expected below places it
    // after a and before b.
    link.onGap(() => gaps(types().length))
    await link.waitUntilReady(5_000)
    openCode.send('a')
    await eventually(types).toEqual(['a'])
    expect(gaps).not.toHaveBeenCalled()
    openCode.breakStreams()
    await eventually(() => openCode.streams).toBe(1)
    // Sent only when a stream is open again, as an event sent in between would reach nobody.
    openCode.send('b')
    await eventually(types).toEqual(['a', 'b'])
    expect(gaps.mock.calls).toEqual([[1]])
    expect(link.state().ready).toBe(true)
  })

  it('gives up a stream whose signs of life stop, and one that never had any once nothing else is answered either', async () => {
    // setTimeout stays real, and the short abort further down relies on that. As the clock's reset
    // is registered before start, it is undone last, after the link has closed.
    vi.useFakeTimers({ toFake: ['performance', 'setInterval', 'clearInterval'] })
    cleanUp.push(() => vi.useRealTimers())
    const { openCode, link, types } = await start()
    const gaps = vi.fn()
    link.onGap(gaps)
    await link.waitUntilReady(5_000)
    // Two minutes of silence do no harm yet: this stream has never shown a sign of life, and other
    // requests are still answered.
    vi.advanceTimersByTime(120_000)
    // From this first sign on, silence counts, so the 40 seconds that follow are enough to give
    // the stream up.
    openCode.write(': sign of life\n\n')
    openCode.send('a')
    await eventually(types).toEqual(['a'])
    expect(gaps).not.toHaveBeenCalled()
    vi.advanceTimersByTime(40_000)
    await eventually(() => gaps.mock.calls.length).toBe(1)

    // Requests limited by AbortSignal.timeout now end after 100 real milliseconds, so that
    // unanswered ones fail quickly.
    vi.spyOn(AbortSignal, 'timeout').mockImplementation(() => {
      const ending = new AbortController()
      setTimeout(() => ending.abort(), 100)
      return ending.signal
    })
    cleanUp.push(() => vi.restoreAllMocks())
    const about = openCode.about
    openCode.about = {}
    // Takes the request and never answers. The new stream has had no sign of life either, so now
    // it has to be given up.
    openCode.answers['GET /api/info'] = () => {}
    vi.advanceTimersByTime(40_000)
    await eventually(() => openCode.streams).toBe(0)
    openCode.about = about
  })

  // A wrong password and a missing one are worded differently but fall into the same class,
  // refused. Either way the message has to name the address and the variable to correct.
  it.each([
    ['the right', { user: 'opencode', password: 'wrong' }, /http:\/\/127\S+ does not accept the password: .*OPENCODE_URL/],
    ['any', null, /http:\/\/127\S+ asks for a password: .*OPENCODE_URL/],
  ])('is not used without %s credentials, and says why', async (_name, credentials, reason) => {
    const { link } = await start(credentials)
    await eventually(() => link.state().lastError).toMatch(reason)
    expect(link.state()).toMatchObject({ ready: false, history: { lastOpenCodeHealthFailure: { class: 'refused' } } })
    // The link turns the call down itself with a 503.
    await expect(link.request('/api/model')).rejects.toMatchObject({ status: 503, fields: { _tag: 'ServiceUnavailableError' } })
  })

  // The path that answers decides first what the server is taken for, so 2.0.20 at /api/health is
  // a beta in spite of its high number. At /api/info the version counts: 2.0.12-beta.9 comes
  // before 2.0.12, and 2.0.9 is older because its parts are compared as numbers, not as text.
  it.each([
    ['OpenCode 1', '/global/health', '1.18.2', /is OpenCode 1\.18\.2: install OpenCode 2, in version 2\.0\.12 or newer/],
    ['a beta', '/api/health', '2.0.20', /is a beta of OpenCode 2 \(2\.0\.20\)/],
    ['a beta of the first release', '/api/info', '2.0.12-beta.9', /is a beta/],
    ['an early release', '/api/info', '2.0.9', /is OpenCode 2\.0\.9, which is too old: update it to 2\.0\.12/],
    ['something else', '/api/version', '3.0.0', /is not OpenCode: correct the address in OPENCODE_URL/],
  ])('is not used when it is %s, and says what to do', async (_name, path, version, reason) => {
    const { link } = await start(undefined, { [path]: { version, healthy: true, pid: 1 } })
    await eventually(() => link.state().lastError).toMatch(reason)
    // A program that isn't OpenCode has its version withheld, although it named 3.0.0.
    const isOpenCode = path !== '/api/version'
    const failure = { class: isOpenCode ? 'incompatible' : 'foreign' }
    expect(link.state()).toMatchObject({
      ready: false,
      version: isOpenCode ? version : null,
      history: { lastOpenCodeHealthFailure: failure },
    })
  })

  // Neither a beta of a later major version nor a build numbered 0.0.0 is turned away, though the
  // latter is below 2.0.12.
  it.each(['2.0.12', '2.1.0', '3.0.0-beta.1', '0.0.0-own-build'])('is used in version %s', async (version) => {
    const { link } = await start(undefined, { '/api/info': { version, pid: 1 } })
    expect(await link.waitUntilReady(5_000)).toBe(true)
  })
})

/** The least that a program must do to be taken for the agent. It counts as broken when its argument says so. */
const program = `
  if (process.argv[1] === 'broken') throw new Error('no good: ' + process.env.MORVALEN_AGENT_SECRET + process.env.USER_TOKEN)
  process.stdin.resume().on('end', () => process.exit())
  const authorization = 'Basic ' + btoa('opencode:' + process.env.MORVALEN_AGENT_SECRET)
  const server = require('node:http').createServer((request, response) => {
    if (request.headers.authorization !== authorization) return response.writeHead(401).end()
    if (request.url === '/api/event') return response.writeHead(200, { 'content-type': 'text/event-stream' }).flushHeaders()
    response.setHeader('content-type', 'application/json')
    response.end(JSON.stringify({ version: '2.3.0', pid: process.pid, variables: process.env }))
  })
  server.listen(Number(process.env.MORVALEN_AGENT_PORT), '127.0.0.1', () => console.log(JSON.stringify(server.address())))
`
/**
 * With -e, Node puts the first further argument at process.argv[1], which is where the program
 * looks for the word broken.
 */
const agent = (...args: string[]) => ({
  openCodeUrl: null,
  dataDirectory: tmpdir(),
  workingDirectory: tmpdir(),
  agentCommand: { command: process.execPath, arguments: ['-e', program, ...args] },
})

/**
 * Signal 0 is never delivered; it only asks whether the process exists, and kill throws if not. A
 * dead process that its parent hasn't collected yet still counts as alive.
 */
function isAlive(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch {
    return false
  }
}

// Both rows also carry the path from the settings and a working agentCommand. A named program goes
// before that command even when it is missing, and one from the environment goes before the
// settings.
it.each([
  ['the settings', null, /no such program: \/gone\/opencode\. Settings, General names/],
  ['the environment', { binary: '/lost/opencode', source: 'environment' }, /no such program: \/lost\/opencode\. OPENCODE_BINARY names/],
] as const)('a program that is gone is missed with a word on who named it: %s', async (_name, fixedProgram, reason) => {
  const link = connectTo({ ...agent(), fixedProgram }, '/gone/opencode')
  await eventually(() => link.state().lastError).toMatch(reason)
})

describe('the demonstration agent', () => {
  // The program answers this path with its pid and its whole environment. It does so only for the
  // right password, so an answer also shows that the secret has reached it.
  const describeAgent = async (link: OpenCodeConnection) => {
    expect(await link.waitUntilReady(10_000)).toBe(true)
    return (await (await link.request('/')).json()) as { pid: number; variables: Record<string, string> }
  }

  it('is started, started again when it dies, and ended', async () => {
    const link = connectTo(agent())
    // Both kinds go into one list to check their order: the outage comes with the death, the gap
    // only once the next process is connected.
    const told: string[] = []
    link.onOutage(() => told.push('outage'))
    link.onGap(() => told.push('gap'))
    const first = await describeAgent(link)
    expect(link.state().history?.lastManagedOpenCodeProcess).toMatchObject({ pid: first.pid, exitCode: null })

    process.kill(first.pid, 'SIGKILL')
    await eventually(() => told).toEqual(['outage', 'gap'])
    const second = await describeAgent(link)
    expect(second.pid).not.toBe(first.pid)
    expect(link.state().history?.lastOpenCodeRestartDiagnostics).toMatchObject({ busySessionCount: 0 })

    await link.close()
    // Checked without waiting, since close must not resolve before the process has ended.
    expect(isAlive(second.pid)).toBe(false)
    expect(link.state()).toMatchObject({ running: false, ready: false })
  })

  it("gets the user's environment, without secrets of the server and the tools that npm puts in front", async () => {
    // These have to be set before the link is made, because a process gets its environment when it
    // starts.
    vi.stubEnv('MORVALEN_UI_PASSWORD', 'secret')
    vi.stubEnv('npm_lifecycle_event', 'start')
    vi.stubEnv('PATH', ['/morvalen/node_modules/.bin', process.env.PATH].join(delimiter))
    cleanUp.push(() => vi.unstubAllEnvs())
    const { variables } = await describeAgent(connectTo(agent()))
    expect(variables).toMatchObject({ PATH: expect.not.stringContaining('/morvalen/'), USER_TOKEN: 'hush hush' })
    expect(variables).not.toHaveProperty('MORVALEN_UI_PASSWORD')
  })

  it('is not started over and over when it cannot live', async () => {
    const link = connectTo(agent('broken'))
    expect(await link.waitUntilReady(2_000)).toBe(false)
    // More than one death shows that the link tries again, and fewer than six in two seconds that
    // it pauses between attempts.
    const deaths = warnings.filter((warning) => warning.startsWith('The agent ended'))
    expect(deaths.length).toBeGreaterThan(1)
    expect(deaths.length).toBeLessThan(6)
    // The program prints its password and the user's token as it dies. Both have to be blanked in
    // what is kept of its output.
    const end = { exitCode: 1, stderrTail: expect.stringContaining('no good: (secret)(secret)') }
    await eventually(() => link.state().history?.lastManagedOpenCodeProcess).toMatchObject(end)
  })

  it('does not outlive a server that was killed', async () => {
    // Runs the link in a process of its own, which can be killed without ending the tests. Its one
    // line of output is the agent's pid.
    const script = `
      import { createOpenCodeLink } from ${JSON.stringify(new URL('link.ts', import.meta.url).href)}
      const link = createOpenCodeLink({ environment: ${JSON.stringify(agent())}, log: { info() {}, warn() {} } })
      await link.waitUntilReady(10000)
      console.log((await (await link.request('/')).json()).pid)
    `
    // The process has to run in the project's root so that Node can find tsx there.
    const root = fileURLToPath(new URL('../../..', import.meta.url))
    const args = ['--import', 'tsx', '--input-type=module', '-e', script]
    const server = spawn(process.execPath, args, { cwd: root, stdio: ['ignore', 'pipe', 'inherit'] })
    cleanUp.push(() => server.kill('SIGKILL'))
    const [line] = await once(createInterface({ input: server.stdout }), 'line')
    const pid = Number(line)
    expect(isAlive(pid)).toBe(true)
    // SIGKILL leaves the server no chance to close its link. The program exits by itself when its
    // stdin ends.
    server.kill('SIGKILL')
    // Whoever inherits the orphan may take a while to bury it.
    await eventually(() => isAlive(pid)).toBe(false)
  })
})
