/*
 * Plays scripts in sessions of a started agent and checks that the history gathered from live
 * events equals the one read back afterwards. The setup starts the agent on a temporary project,
 * points the client at it and waits for the event stream. One loop then fills `watched` and
 * `finished` for all sessions, and the concurrent tests look up their own by id.
 */
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { startAgent } from '../../../server/agent/start-agent'
import { setRuntimeEndpoint } from '../endpoint'
import { opencodeClient } from './client'
import { unwrapOpenCodePayload } from './conversion/event-translation'
import { readEventStream } from './event-stream'
import { applyToHistory, type History, withoutTextTimes } from './test-history'

// The client and the event translation against a service that speaks OpenCode's API. It plays scripts that read, edit
// and run things in a project folder.

const watched = new Map<string, History>()
/**
 * Remembers the end of a session, so a test that starts to poll after the event still sees it.
 */
const finished = new Set<string>()
const stopWatching = new AbortController()
let root: string
let agent: Awaited<ReturnType<typeof startAgent>>
let watching: Promise<void>

beforeAll(async () => {
  // Resolves symbolic links, since the temporary folder is one on macOS.
  root = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-client-')))
  const project = join(root, 'project')
  await mkdir(project)
  await writeFile(join(project, 'README.md'), '# Test\n')
  // The configuration of whoever runs the tests stays out of them.
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(root, 'config'))
  // Port 0 lets the system pick a free one, so the address is known only from `agent.url`
  // afterwards.
  agent = await startAgent({ port: 0, dataDirectory: join(root, 'data'), secret: null, workingDirectory: project })
  setRuntimeEndpoint({ apiBaseUrl: agent.url })
  opencodeClient.reconnectToRuntimeBaseUrl()
  opencodeClient.setDirectory(project)
  // Waits for the connection, not for the end of the loop. A session created before that could
  // miss its `session.created` event and have no history.
  await new Promise<void>((connected) => (watching = watch(connected)))
})

afterAll(async () => {
  // Aborting comes first: a stream that broke off without it would make `watch` throw.
  stopWatching.abort()
  await watching
  await agent.close()
  vi.unstubAllEnvs()
  await rm(root, { recursive: true, force: true, maxRetries: 5 })
})

/** Follows all sessions as the application does, and answers what the agent asks. */
async function watch(connected: () => void): Promise<void> {
  try {
    for await (const payload of readEventStream(stopWatching.signal)) {
      for (const event of unwrapOpenCodePayload(payload).events) {
        if (event.type === 'server.connected') connected()
        // The reply is not awaited, so the loop goes on reading events meanwhile.
        if (event.type === 'permission.asked')
          void opencodeClient.replyToPermission(event.properties.sessionID, event.properties.id, 'once')
        // Must come before `applyToHistory`, which would otherwise write this event into a
        // throwaway map.
        if (event.type === 'session.created') watched.set(event.properties.info.id, new Map())
        if (event.type === 'session.idle' || event.type === 'session.error') finished.add(event.properties.sessionID)
        applyToHistory(watched.get(sessionOf(event.properties)) ?? new Map(), [event])
      }
    }
  } catch (error) {
    if (!stopWatching.signal.aborted) throw error
  }
}

function sessionOf(properties: object): string {
  // Some events carry the session only inside `info`. With neither, the empty text finds no
  // history and the event is dropped.
  const { sessionID, info } = properties as { sessionID?: string; info?: { sessionID?: string } }
  return sessionID ?? info?.sessionID ?? ''
}

test.concurrent.each(['edit', 'permission', 'subagents', 'images', 'retry', 'error', 'compact'])(
  'the session of the script "%s" is the same whether it was watched or read afterwards',
  async (script) => {
    const { id } = await opencodeClient.createSession({
      title: script,
      model: { providerID: 'demonstration', modelID: 'instant' },
    })
    await opencodeClient.sendCommand({ id, command: 'show', arguments: script })
    await expect.poll(() => finished.has(id), { timeout: 50_000 }).toBe(true)

    const { items } = await opencodeClient.getSessionMessages(id, { limit: 200 })
    const read: History = new Map(items.map(({ info, parts }) => [info.id, { message: info, parts }]))
    // Keeps two nearly empty histories from passing as equal.
    expect(items.length).toBeGreaterThan(1)
    expect(withoutTextTimes(watched.get(id)!)).toStrictEqual(withoutTextTimes(read))
  },
)
