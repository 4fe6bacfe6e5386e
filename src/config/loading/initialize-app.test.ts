/*
 * Runs whole starts of the window against a fake server and judges them by the stores they leave
 * behind. The server answers from a table keyed by method and path, which a test may change before
 * a start or even during one. Time is faked, so the waits for health, the retries and the delayed
 * second look at the agents pass without real delay. The module remembers a start while it runs,
 * so a test has to bring one to its end before the next can begin for the same server.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest'
import { opencodeClient } from '../../runtime/opencode/client'
import { createFakeServer, location } from '../../runtime/opencode/test-server'
import { resetStoresForRuntimeSwitch } from '../../runtime/switch-reset'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionSpaces } from '../../sessions/spaces/session-spaces'
import { setModel, setProvider } from '../choices/choose-model'
import { useConfigStore } from '../config-store'
import { testAgent, testProvider } from '../test-catalogue'
import { initializeApp } from './initialize-app'

const initialState = useConfigStore.getInitialState()

type FakeServer = ReturnType<typeof createFakeServer>
let server: FakeServer

/** What an OpenCode with these models answers. */
function openCodeAnswers(...models: string[]) {
  // Providers and models are answered by separate calls, so the test provider is taken apart here.
  const { models: data, ...provider } = testProvider('acme', ...models)
  const { name, ...agent } = testAgent('build')
  return {
    'GET /api/opencode/health': { healthy: true },
    'GET /api/config/settings': { defaultModel: 'acme/small' },
    'GET /api/fs/home': {
      home: '/home/ada',
      chatsRoot: '/home/ada/chats',
      canonicalChatsRoot: '/home/ada/chats',
      canonicalLegacyChatsRoot: '',
    },
    'GET /api/provider': { location, data: [provider] },
    'GET /api/model': { location, data },
    'GET /api/model/default': { location, data: null },
    'GET /api/agent': { location, data: [{ ...agent, id: name, name }] },
    'GET /api/config/model-catalog': { acme: { models: { small: { knowledge: '2025-04' } } } },
  }
}

beforeEach(() => {
  vi.useFakeTimers()
  vi.spyOn(console, 'error').mockImplementation(() => {})
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  server = createFakeServer(openCodeAnswers('small', 'large:high'))
  useConfigStore.setState(initialState, true)
  // The active project is /blog while the window stands in /shop. That way a start that stays in
  // its folder can be told from one that moves to the active project.
  useProjectsStore.setState({
    projects: [
      { id: 'shop', path: '/shop' },
      { id: 'blog', path: '/blog' },
    ],
    activeProjectId: 'blog',
  })
  opencodeClient.reconnectToRuntimeBaseUrl()
  opencodeClient.setDirectory('/shop')
})
afterEach(() => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllGlobals()
})

const state = () => useConfigStore.getState()

/** Runs a start to its end and answers how long it took. */
async function start(): Promise<number> {
  const begun = Date.now()
  // The time is taken when the start ends. Taken after the timers have advanced, it would be
  // 60,000 ms for every start.
  const ended = initializeApp().then(() => Date.now() - begun)
  // Long enough for a start to give up on its health checks, and for the agents to be read again
  // eight seconds after a successful one.
  await vi.advanceTimersByTimeAsync(60_000)
  return ended
}

it('opens the window with the providers, agents and defaults of its folder', async () => {
  await start()
  expect(state()).toMatchObject({
    isInitialized: true,
    connectionPhase: 'connected',
    lastInitFailure: null,
    activeDirectoryKey: '/shop',
    currentProviderId: 'acme',
    currentModelId: 'small',
    currentAgentName: 'build',
    providersLoaded: true,
    agentsLoaded: true,
  })
  // The knowledge date comes from the model catalogue, which has no name for the model, so both
  // sources must have been merged.
  expect(state().modelsMetadata.get('acme/small')).toMatchObject({ name: 'small', knowledge: '2025-04' })
  const agentLists = server.calls().filter((call) => call === 'GET /api/agent')
  // One call belongs to the start itself, the other to the recheck that follows after eight
  // seconds.
  expect(agentLists).toHaveLength(2)
})

describe('OpenCode is not ready', () => {
  const unhealthy = { healthy: false }
  const unreachable = () => new Response(null, { status: 502 })

  it('waits for a slow one', async () => {
    let probes = 0
    // Only the fifth probe finds OpenCode healthy. The four waits before it make up the four to
    // five seconds expected below.
    server.answers['GET /api/opencode/health'] = () => ({ healthy: (probes += 1) === 5 })
    const time = await start()
    expect(state().isInitialized).toBe(true)
    expect(time).toBeGreaterThanOrEqual(4_000)
    expect(time).toBeLessThan(5_000)
  })

  // A 502 means that nothing usable answered, while `healthy: false` comes from a server that is
  // there without a working OpenCode. The start reads the disconnect reason to choose between the
  // two steps.
  it.each([
    ['absent', unreachable, 'health_check_failed', 'serverUnreachable'],
    ['ill', () => unhealthy, 'health_check_unhealthy', 'openCodeUnavailable'],
  ] as const)('tells that it is %s, and tries again when asked', async (_case, answer, lastDisconnectReason, step) => {
    server.answers['GET /api/opencode/health'] = answer
    await start()
    expect(state()).toMatchObject({
      isInitialized: false,
      connectionPhase: 'connecting',
      lastDisconnectReason,
      lastInitFailure: { step, message: null },
    })
    server.answers['GET /api/opencode/health'] = { healthy: true }
    // A start that stopped is no longer remembered as running, so this call begins a new one
    // instead of joining the old.
    await start()
    expect(state()).toMatchObject({ isInitialized: true, lastInitFailure: null })
  })

  it('tells why an incompatible one is of no use', async () => {
    server.answers['GET /api/agent'] = () => Response.json({ error: 'no such call' }, { status: 404 })
    // The folder is no isolated space, has no configuration error and isn't missing, so the failed
    // load of agents stops the start.
    await start()
    expect(state()).toMatchObject({ isInitialized: false, lastInitFailure: { step: 'loadAgents' } })
    expect(state().lastInitFailure?.message).toContain('no such call')
  })

  it('opens although it refuses the configuration of the project', async () => {
    const fault = { scope: 'project', path: '/shop/opencode.json', reason: 'Error in line 3: CommaExpected' }
    // The agents fail here too, but the fault reported for /shop puts the blame on the project,
    // and the window opens to show it.
    server.answers['GET /api/agent'] = () => Response.json({}, { status: 500 })
    server.answers['GET /api/config/fault'] = { fault }
    await start()
    expect(state().isInitialized).toBe(true)
    expect(state().projectConfigErrors['/shop']).toEqual(fault)
    // With the fault gone and the agents answering, the next start must also clear the error kept
    // for the folder.
    Object.assign(server.answers, openCodeAnswers('small'), { 'GET /api/config/fault': { fault: null } })
    await start()
    expect(state().projectConfigErrors).toEqual({})
  })

  it('opens in an isolated space that stands still', async () => {
    // For the folder of a space, the start asks neither for a configuration error nor whether the
    // folder exists: unloaded agents don't keep the window shut.
    const space = { id: 's-1', name: 'Quay', projectDirectory: '/shop', directory: '/spaces/s-1', isRunning: false }
    useSessionSpaces.setState({ spaces: [space] })
    opencodeClient.setDirectory(space.directory)
    server.answers['GET /api/agent'] = () => Response.json({ code: 'space_not_running' }, { status: 409 })
    await start()
    expect(state()).toMatchObject({ isInitialized: true, activeDirectoryKey: '/spaces/s-1' })
  })
})

it('begins in a project when the window stood elsewhere, but stays in a chat', async () => {
  opencodeClient.setDirectory('/tmp/elsewhere')
  await start()
  expect([state().activeDirectoryKey, useDirectoryStore.getState().currentDirectory]).toEqual(['/blog', '/blog'])
  // This folder lies below the root of the chats, so the start keeps it although /blog is still
  // the active project.
  opencodeClient.setDirectory('/home/ada/chats/today')
  await start()
  expect(state().activeDirectoryKey).toBe('/home/ada/chats/today')
  // Without an active project there is nothing to move to but the root of the chats, and the
  // client has to follow there as well.
  useProjectsStore.setState({ activeProjectId: null })
  opencodeClient.setDirectory('/tmp/elsewhere')
  await start()
  expect([state().activeDirectoryKey, opencodeClient.getDirectory()]).toEqual(['/home/ada/chats', '/home/ada/chats'])
})

it('keeps a model that the user chose, also when OpenCode does not list it any more', async () => {
  await start()
  setProvider('acme')
  setModel('large')
  Object.assign(server.answers, openCodeAnswers('small'))
  await start()
  expect(state()).toMatchObject({ currentModelId: 'large', selectionSource: 'manual' })
  // Shows that the shorter list did arrive, so the choice outlived it and wasn't merely left over
  // from a failed load.
  expect(state().providers[0]?.models).toHaveLength(1)
})

it('drops what an old server still answers, and starts with the new one', async () => {
  // Health is checked before agents are loaded, so the answer set on the next line is in place by
  // the time it is asked for.
  const start = initializeApp()
  server.answers['GET /api/agent'] = async () => {
    server.switchServer()
    opencodeClient.reconnectToRuntimeBaseUrl()
    resetStoresForRuntimeSwitch({ runtimeKey: 'second', previousRuntimeKey: 'first', apiBaseUrl: '', previousApiBaseUrl: '' })
    // Also replaces the handler that is running now, so the second start gets an ordinary list of
    // agents.
    Object.assign(server.answers, openCodeAnswers('other'))
    // Not awaited: the old server's empty list still goes out while the new start is under way,
    // and must have no effect.
    void initializeApp()
    return { location, data: [] }
  }
  // The timers have to advance before the first start is awaited, as its waits end only with them.
  await vi.advanceTimersByTimeAsync(60_000)
  await start
  expect(state()).toMatchObject({ isInitialized: true, configRuntimeKey: 'second', currentAgentName: 'build' })
  expect(state().providers[0]?.models.map((model) => model.id)).toEqual(['other'])
})
