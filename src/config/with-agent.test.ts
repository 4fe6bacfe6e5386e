/*
 * Runs the client's stores and loaders against one test server and checks which agent and model
 * end up selected: after the start, after a fresh load, on a change of folder and when a draft
 * opens. Server and stores are shared by the whole file and nothing resets them between tests, so
 * their order counts: the second test expects the model "thorough" that the first one chose.
 */
import { mkdir, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it, vi } from 'vitest'
import { opencodeClient } from '../runtime/opencode/client'
import { applyDraftDefaults } from '../sessions/drafts/draft-defaults'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { emptyDraft, useSessionUiStore } from '../sessions/session-ui-store'
import { useUIStore } from '../shell/ui-store'
import { openTestServer, type TestServer, useServer } from '../sync/test-window'
import { setAgent } from './choices/choose-agent'
import { setCurrentVariant, setModel } from './choices/choose-model'
import { getCurrentModel, getVisibleAgents } from './config-reads'
import { useConfigStore } from './config-store'
import { activateDirectory } from './loading/activate-directory'
import { installConfigListeners } from './loading/config-listeners'
import { initializeApp } from './loading/initialize-app'
import { invalidateAgentCache, loadAgents } from './loading/load-agents'
import { publishDirectoryConfig } from './opencode-configs'
import { refreshProviders } from './models/accounts/change-accounts'
import { loadProviders } from './models/load-providers'

// A window's start against a whole server, whose agent speaks OpenCode's API.

let server: TestServer

beforeAll(async () => {
  installConfigListeners()
  server = await openTestServer()
  // Has to be on disk before the first test reads the project's configuration. "plan" differs from
  // the "build" that the window starts with, so the later switch shows that this file took effect.
  await writeFile(join(server.project, 'opencode.json'), JSON.stringify({ default_agent: 'plan', model: 'demonstration/swift' }))
})
afterAll(async () => {
  await server.close()
  vi.unstubAllEnvs()
})

it('starts, and keeps what the user chose', async () => {
  const state = () => useConfigStore.getState()
  vi.spyOn(console, 'warn').mockImplementation(() => {})
  // Address, project and directory must be set before `initializeApp`, which is given none of
  // them.
  useServer(server.address())
  useProjectsStore.setState({ projects: [{ id: 'project', path: server.project }] })
  opencodeClient.setDirectory(server.project)
  await initializeApp()
  expect(state()).toMatchObject({ isInitialized: true, isConnected: true, activeDirectoryKey: server.project })
  expect(getVisibleAgents().map((agent) => agent.name)).toEqual(expect.arrayContaining(['build', 'plan']))
  expect(state()).toMatchObject({ currentAgentName: 'build', providersLoaded: true })
  // The start alone leaves "build" selected. Handing over the configuration moves the selection to
  // its `default_agent`, as nothing has been chosen by hand yet.
  publishDirectoryConfig(server.project, await opencodeClient.getConfig(server.project))
  expect(state()).toMatchObject({ currentAgentName: 'plan', opencodeDefaultModel: 'demonstration/swift' })
  expect(getCurrentModel()).toMatchObject({ providerID: 'demonstration', id: 'swift' })

  // Agent and model both differ from the configured "plan" and "swift", so a load that fell back
  // to the defaults would be noticed below.
  setAgent('build')
  setModel('thorough')
  setCurrentVariant('low')
  invalidateAgentCache()
  await Promise.all([loadAgents({ fresh: true }), loadProviders({ fresh: true })])
  expect(state()).toMatchObject({ currentAgentName: 'build', currentModelId: 'thorough', currentVariant: 'low' })
})

it('takes the default agent where a checkout lacks the chosen one, and that one where the window only didn’t know it yet', async () => {
  const careful = async (folder: string) => {
    await mkdir(join(folder, '.opencode/agents'), { recursive: true })
    await writeFile(join(folder, '.opencode/agents/careful.md'), '---\nmode: primary\n---\nBe careful.\n')
  }
  const [without, late] = [join(server.project, 'without'), join(server.project, 'late')]
  await Promise.all([mkdir(without), mkdir(late), careful(server.project)])
  // Loaded while the folder still lacks careful.md. The file follows only afterwards, so the
  // window's list for this folder is out of date when it is activated.
  await loadAgents({ directory: late })
  await careful(late)
  setAgent('careful')
  await activateDirectory(late, { preserveManualModel: true })
  expect(useConfigStore.getState()).toMatchObject({ currentAgentName: 'careful', agentSelectionSource: 'manual' })
  // Only the agent falls back here, and its source turns to "auto"; the model chosen by hand
  // stays.
  await activateDirectory(without, { preserveManualModel: true })
  expect(useConfigStore.getState()).toMatchObject({ currentAgentName: 'build', agentSelectionSource: 'auto', currentModelId: 'thorough' })
})

it('begins a session in a known project with the model taken last, also when its provider was connected in another one', async () => {
  const folder = join(server.project, 'known')
  await mkdir(folder)
  const projects = [folder, server.project].map((path) => ({ id: path, path }))
  useProjectsStore.setState({ projects })
  const begin = (selectedProjectId: string) => {
    const { newSessionDraft: previous } = useSessionUiStore.getState()
    // `previous` is read before the store is overwritten, because the defaults are worked out from
    // both drafts. Each draft gets the next `draftId`.
    const draft = { ...emptyDraft, open: true, target: 'project' as const, selectedProjectId, draftId: previous.draftId + 1 }
    useSessionUiStore.setState({ newSessionDraft: draft })
    applyDraftDefaults(draft, previous)
  }
  const currentModel = () => useConfigStore.getState().currentModelId
  begin(folder)
  // `begin` doesn't wait for the defaults, hence the polling. The model was "thorough" until now,
  // so "steady" can only come from this draft.
  await vi.waitFor(() => expect(currentModel()).toBe('steady'))
  // Leaves the first folder before "lantern" is connected, so that the provider is new to it when
  // the last draft opens there.
  begin(server.project)
  await server.agent.integration.connect.key({ integrationID: 'lantern', key: 'a-good-key', answer: { region: 'north' } })
  await refreshProviders()
  useUIStore.setState({ lastSelectedModel: { providerID: 'lantern', modelID: 'lantern-2' } })
  begin(folder)
  await vi.waitFor(() => expect(currentModel()).toBe('lantern-2'))
})
