/*
 * Plays scripted runs on a real agent and checks what the page's window shows, in several tests
 * against a second window opened afterwards. One server serves all tests, while each test opens
 * its page anew and has it closed at the end. A run is started with play, which notes the
 * session's last rest, and awaited with comeToRest, which looks for a later one; only then does
 * expectFreshCopy compare. In between, tests cut the network, restart the server, hand in events
 * or make a call fail.
 */
import { afterAll, afterEach, beforeAll, expect, test, vi } from 'vitest'
import { textOfPieces } from '../../server/agent/scripts/stream'
import { pause } from '../lib/pause'
import { opencodeClient } from '../runtime/opencode/client'
import { GlobalSyncState, resetGlobalSyncState } from './global-sync-state'
import { enterNeighbour } from './neighbours'
import {
  announceOpenCode,
  describeWindow,
  goOffline,
  goOnline,
  installTestNetwork,
  openSession,
  openTestServer,
  openWindow,
  tellWindows,
  type TestServer,
  type TestWindow,
  useServer,
} from './test-window'

// The window's copy against the real server and an agent that reads, edits and runs things. Whatever happened in between,
// the copy must in the end be that of a page opened afresh.

// An agent that works takes its time on a busy machine.
vi.setConfig({ testTimeout: 90_000 })

let server: TestServer
let page: TestWindow

beforeAll(async () => {
  installTestNetwork()
  server = await openTestServer()
  useServer(server.address())
  // From now on OpenCode knows the project.
  await newSession()
})

afterEach(() => {
  // Back online first: a test that failed while the connection was cut would otherwise leave the
  // next one without a network.
  goOnline()
  page.close()
})

afterAll(async () => {
  await server.close()
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

/** "instant" writes as fast as it can, "swift" at the speed that a script asks for. */
async function newSession(id: 'instant' | 'swift' = 'instant'): Promise<string> {
  const session = { location: { directory: server.project }, model: { providerID: 'demonstration', id } }
  return (await server.agent.session.create(session)).id
}

/** When each session had last come to rest before it was given something to do. */
const restedAt = new Map<string, number>()
/**
 * A session that has never rested counts as 0, so the end of its first run is later than that.
 */
const lastRest = async (sessionID: string) => (await server.agent.session.get({ sessionID })).time.idle ?? 0

async function play(sessionID: string, script: string): Promise<void> {
  // Must be noted before the command goes out, or a quick run could rest first and comeToRest
  // would wait for a rest that never comes.
  restedAt.set(sessionID, await lastRest(sessionID))
  await server.agent.session.command({ sessionID, name: 'show', text: script })
}

async function comeToRest(ids: readonly string[]): Promise<void> {
  const haveRested = async () => (await Promise.all(ids.map(async (id) => (await lastRest(id)) > restedAt.get(id)!))).every(Boolean)
  await expect.poll(haveRested, { timeout: 60_000 }).toBe(true)
}

async function openAndPlay(script: string): Promise<string> {
  const id = await newSession(script.startsWith('stream') ? 'swift' : 'instant')
  await openSession(page, server.project, id)
  await play(id, script)
  return id
}

/** Waits until the page shows what one that is opened now shows. */
async function expectFreshCopy(ids: readonly string[]): Promise<void> {
  const { project } = server
  const fresh = openWindow(project, { isOwn: false })
  for (const id of ids) await openSession(fresh, project, id)
  // Taken before the close, which disposes of the stores it is read from.
  const expected = describeWindow(fresh, project, ids)!
  fresh.close()
  // Two empty copies would be equal as well, so the histories together must hold at least two
  // messages.
  expect(expected.histories.flat().length).toBeGreaterThan(1)
  await expect.poll(() => describeWindow(page, project, ids), { timeout: 20_000 }).toStrictEqual(expected)
}

test('runs that are watched from their first event', async () => {
  page = openWindow(server.project)
  const ids = await Promise.all(['edit', 'subagents', 'retry', 'compact'].map(openAndPlay))
  await comeToRest(ids)
  await expectFreshCopy(ids)
})

test('what was asked for before OpenCode was there is read once it is', async () => {
  resetGlobalSyncState()
  // Only the first call fails; later ones reach the real method, so a second reading can succeed.
  const list = vi.spyOn(opencodeClient, 'listProjects').mockRejectedValueOnce(new Error('Not there yet'))
  page = openWindow(server.project)
  const isRead = () => [GlobalSyncState.getState().ready, page.sync.registry.getBootstrapState(server.project)]
  await expect.poll(isRead, { timeout: 20_000 }).toEqual([true, 'complete'])
  expect(GlobalSyncState.getState().projects).toEqual([])
  announceOpenCode()
  await expect.poll(() => GlobalSyncState.getState().projects.length, { timeout: 20_000 }).toBeGreaterThan(0)
  list.mockRestore()
})

test('what belongs to the whole machine is known also while the window shows a chat of a stopped space', async () => {
  resetGlobalSyncState()
  enterNeighbour('originalOfFolder', (directory) => directory.replace('/spaces/s-pier1', server.project))
  page = openWindow('/spaces/s-pier1')
  await expect
    .poll(() => GlobalSyncState.getState(), { timeout: 20_000 })
    .toMatchObject({
      ready: true,
      path: { directory: server.project },
      projects: expect.arrayContaining([expect.objectContaining({ worktree: server.project })]),
    })
})

test('a page that is opened in the midst of an answer shows every word once', async () => {
  // Five seconds at 200 pieces a second make the 1,000 pieces of the whole answer.
  const text = textOfPieces(1_000)
  const id = await newSession('swift')
  await play(id, 'stream seconds=5 rate=200')
  const seen = new Set<string>()
  for (let opening = 0; opening < 8; opening++) {
    page = openWindow(server.project)
    // Not awaited, so the history is read while events of the same answer keep coming in.
    void page.sync.loader.ensure({ directory: server.project, sessionID: id })
    page.sync.registry.getChild(server.project)!.subscribe(({ part }) => {
      // The length limit leaves out short texts, such as the script's own 25 characters, that are
      // no beginning of the answer.
      for (const one of Object.values(part).flat()) if (one.type === 'text' && one.text.length > 60) seen.add(one.text)
    })
    await pause(400)
    // Eight pauses of 400 ms make 3.2 s, less than the five that the answer is asked to take; the
    // eighth page stays open for the comparison.
    if (opening < 7) page.close()
  }
  await comeToRest([id])
  await expectFreshCopy([id])
  expect(seen.size).toBeGreaterThan(5)
  // A word lost or shown twice makes a text that is no longer a beginning of the whole answer.
  expect([...seen].filter((one) => !text.startsWith(one))).toEqual([])
})

test('a connection that breaks for a moment loses nothing and reads nothing again', async () => {
  page = openWindow(server.project)
  const id = await openAndPlay('stream seconds=2 rate=200')
  const read = vi.spyOn(opencodeClient, 'getSessionMessages')
  goOffline()
  await pause(500)
  goOnline()
  await comeToRest([id])
  // The agent's rest is not yet the page's: reads are counted once the page too shows nobody at
  // work, and before the fresh window loads the history itself.
  await expect.poll(() => describeWindow(page, server.project, [id])!.atWork, { timeout: 20_000 }).toEqual({})
  expect(read).not.toHaveBeenCalled()
  read.mockRestore()
  await expectFreshCopy([id])
})

test('a session that is opened while the connection is broken is read once it is back', async () => {
  page = openWindow(server.project)
  const { loader } = page.sync
  await openSession(page, server.project, await newSession())
  const opened = { directory: server.project, sessionID: await newSession() }
  goOffline()
  const release = loader.retainSessionHistory(opened, 'rendered')
  await loader.ensure(opened)
  expect(loader.getSnapshot(opened).status).toBe('error')
  goOnline()
  // Nothing asks again here: the new read has to come from the window itself while the history is
  // retained.
  await expect.poll(() => loader.getSnapshot(opened).status, { timeout: 20_000 }).toBe('ready')
  release()
})

test('a server that restarts while other devices change, revert, send and delete', async () => {
  page = openWindow(server.project)
  const [first, second, third] = await Promise.all(['edit', 'edit', 'edit'].map(openAndPlay))
  await comeToRest([first!, second!, third!])
  const { session, message } = server.agent
  // Runs while the server is down but the agent goes on, so no event of these changes reaches the
  // page as it happens.
  await server.restart(async () => {
    await session.update({ sessionID: first!, title: 'Renamed elsewhere' })
    await session.remove({ sessionID: third! })
    const { data } = await message.list({ sessionID: second!, order: 'asc' })
    await session.revert.stage({ sessionID: second!, messageID: data.find(({ type }) => type === 'user')!.id })
    await session.revert.commit({ sessionID: second! })
    // Notes the rest after the first run, so that comeToRest waits for the end of this second one.
    await play(second!, 'search')
    await comeToRest([second!])
  })
  await expectFreshCopy([first!, second!, third!])
})

test('a session that asks something still asks it when it comes back from the archive', async () => {
  page = openWindow(server.project)
  const id = await openAndPlay('question')
  const forms = () => describeWindow(page, server.project, [])!.forms
  await expect.poll(forms, { timeout: 20_000 }).toHaveProperty(id)
  const asked = forms()
  const post = (action: string, body: object) => {
    const headers = { 'content-type': 'application/json' }
    return fetch(`${server.address()}/api/morvalen/sessions/${action}`, { method: 'POST', headers, body: JSON.stringify(body) })
  }
  const archived = Date.now()
  await post('archive', { ids: [id], archivedAt: archived })
  // The window learns it from another stream, which is not open here.
  tellWindows({ type: 'session.patched', properties: { sessionID: id, patch: { time: { archived } } } }, server.project)
  // Empty lists are dropped by describeWindow, so this holds whether the store removes the entry
  // or keeps an empty one.
  await expect.poll(forms, { timeout: 20_000 }).toEqual({})
  await post('unarchive', { ids: [id] })
  await expect.poll(forms, { timeout: 20_000 }).toEqual(asked)
  await server.agent.session.interrupt({ sessionID: id })
})
