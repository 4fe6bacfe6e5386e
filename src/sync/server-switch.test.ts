/*
 * Moves one window back and forth between two servers at varying moments, then compares it with a
 * window opened afresh on the first. Both must describe the session alike, and the stores may hold
 * neither the project nor the session of the second server.
 */
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { pause } from '../lib/pause'
import { GlobalSyncState } from './global-sync-state'
import { MessageStreamStore } from './messages/message-stream-store'
import { describeWindow, installTestNetwork, openSession, openTestServer, openWindow, type TestServer, useServer } from './test-window'

// The window moves to another server while it starts, reads, loads a history or receives an answer.

vi.setConfig({ testTimeout: 60_000 })

let servers: [TestServer, TestServer]

beforeAll(async () => {
  installTestNetwork()
  servers = await Promise.all([openTestServer(), openTestServer()])
})

afterAll(async () => {
  await Promise.all(servers.map((server) => server.close()))
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

async function startAnswer({ agent, project }: TestServer): Promise<string> {
  const { id } = await agent.session.create({ location: { directory: project }, model: { providerID: 'demonstration', id: 'swift' } })
  await agent.session.command({ sessionID: id, name: 'show', text: 'stream seconds=6 rate=400' })
  return id
}

test('nothing of the old server is left, whenever the window leaves it', async () => {
  const answers = await Promise.all(servers.map(startAnswer))
  useServer(servers[0].address())
  const page = openWindow(servers[0].project)
  // Together with the tenth added after each switch, the pauses come to about 0.7 seconds, short
  // against the 6 asked of the stream.
  const delays = [0, 3, 10, 20, 40, 80, 160, 320]
  for (const [round, delay] of delays.entries()) {
    // Round 0 goes from server 0 to 1, round 1 back again. The number of rounds is even, so the
    // last one ends on server 0, which the checks below rely on.
    const [from, to] = [round % 2, (round + 1) % 2] as [0 | 1, 0 | 1]
    // Not awaited: the load has to be under way when the server changes.
    void page.sync.loader.ensure({ directory: servers[from].project, sessionID: answers[from]! })
    await pause(delay)
    useServer(servers[to].address())
    // React catches up a moment later.
    await pause(delay / 10)
    page.follow(servers[to].project)
  }

  const { project, agent } = servers[0]
  const sessionID = answers[0]!
  // Only a finished answer stands still, so that two windows can be compared.
  await vi.waitUntil(async () => (await agent.session.get({ sessionID })).time.idle !== undefined, { timeout: 40_000 })
  await openSession(page, project, sessionID)
  const fresh = openWindow(project, { isOwn: false })
  await openSession(fresh, project, sessionID)
  const expected = describeWindow(fresh, project, [sessionID])
  fresh.close()
  await expect.poll(() => describeWindow(page, project, [sessionID]), { timeout: 20_000 }).toStrictEqual(expected)

  const everything = JSON.stringify([
    [...page.sync.registry.children].map(([directory, store]) => [directory, store.getState()]),
    GlobalSyncState.getState(),
    MessageStreamStore.getState(),
  ])
  // Shows that the stores hold something at all; with empty ones the two checks below would pass
  // without proving anything.
  expect(everything).toContain(project)
  expect(everything).not.toContain(servers[1].project)
  expect(everything).not.toContain(answers[1])
  page.close()
})
