/*
 * Checks what the selection and configuration stores bring back after a reload, by playing several
 * windows against one simulated browser storage. Each test loads a window, changes a store, fires
 * pagehide so that the state is written, then loads again and imports the store anew. The imports
 * stand inside the tests because a store has to start within the window that was just opened.
 */
import { afterEach, expect, it, vi } from 'vitest'
import { createTestBrowser } from '../../shell/test-browser'

// A stubbed fetch or a store already loaded would otherwise reach into the next test.
afterEach(() => {
  vi.unstubAllGlobals()
  vi.resetModules()
})

/** Windows of one browser, one after the other or side by side, at the same server. */
function openBrowser() {
  const browser = createTestBrowser()
  // The runtime key is set before a test imports a store, and is the same for each window, so
  // stored choices count as those of the same server.
  const load = async () => {
    browser.openWindow()
    const { changeRuntimeState } = await import('../../runtime/endpoint-state')
    changeRuntimeState({ runtimeKey: 'local' })
  }
  const save = () => void window.dispatchEvent(new Event('pagehide'))
  return { browser, load, save }
}

it('brings the choices of each session back, the newest of them', async () => {
  const { load, save } = openBrowser()
  await load()
  const { useSelectionStore } = await import('./selection-store')
  const store = useSelectionStore.getState()
  // These are 151 sessions, one more than the 150 entries a stored map keeps, so ses_0 as the
  // oldest falls out and ses_1 is the first to survive.
  for (let session = 0; session <= 150; session += 1) store.saveSessionModelSelection(`ses_${session}`, 'acme', `m${session}`)
  store.saveSessionAgentSelection('ses_1', 'plan')
  // Null is a variant choice of its own and has to survive the reload, whereas undefined takes the
  // 'high' of ses_2 away again. That leaves one session in the variant map.
  store.saveAgentModelVariantForSession('ses_1', 'plan', 'acme', 'm1', null)
  store.saveAgentModelVariantForSession('ses_2', 'plan', 'acme', 'm1', 'high')
  store.saveAgentModelVariantForSession('ses_2', 'plan', 'acme', 'm1', undefined)
  // Saving the same agent again must leave the very same state object, so that nobody is notified
  // for nothing.
  const before = useSelectionStore.getState()
  store.saveSessionAgentSelection('ses_1', 'plan')
  expect(useSelectionStore.getState()).toBe(before)
  save()

  await load()
  const restored = (await import('./selection-store')).useSelectionStore.getState()
  expect(restored.getSessionModelSelection('ses_0')).toBeNull()
  expect(restored.getSessionModelSelection('ses_1')).toEqual({ providerId: 'acme', modelId: 'm1' })
  expect(restored.getSessionAgentSelection('ses_1')).toBe('plan')
  expect(restored.getAgentModelVariantForSession('ses_1', 'plan', 'acme', 'm1')).toBeNull()
  expect(restored.agentModelVariantSelections.size).toBe(1)
  expect(restored.lastUsedProvider).toEqual({ providerID: 'acme', modelID: 'm150' })
})

it('waits for what a command names only as long as the page that sent it can learn that', async () => {
  const { load, save } = openBrowser()
  await load()
  const { noteCommandChoice } = await import('./sent-choices')
  // The command list never arrives, so the note still holds placeholders for agent and model when
  // the page goes away.
  vi.stubGlobal('fetch', () => new Promise(() => {}))
  noteCommandChoice('ses_1', 'msg_1', '/tide', '/project')
  save()

  await load()
  const { recognizeSentChoice } = await import('./sent-choices')
  const { useSelectionStore } = await import('./selection-store')
  // Another device has chosen it: the composer has yet to follow.
  recognizeSentChoice('ses_1', { agent: 'plan', model: 'acme/m1' })
  // A placeholder that outlived the reload would match any reported value and mark 'plan' and
  // 'acme/m1' as followed, hiding a choice made elsewhere.
  const { sessionFollowedAgents, sessionFollowedModels } = useSelectionStore.getState()
  expect([...sessionFollowedAgents, ...sessionFollowedModels]).toEqual([])
})

it('keeps what two windows choose side by side', async () => {
  const { load } = openBrowser()
  const windows = []
  for (const session of ['ses_a', 'ses_b']) {
    await load()
    const { useSelectionStore } = await import('./selection-store')
    // The page is kept with its store, because the global window belongs to the latest one opened.
    windows.push({ session, page: window, store: useSelectionStore.getState() })
  }
  // Both windows were loaded before either wrote, so the second knows nothing of ses_a. Writing
  // its own map over the stored one would lose that session.
  for (const { session, page, store } of windows) {
    store.saveSessionModelSelection(session, 'acme', session)
    page.dispatchEvent(new Event('pagehide'))
  }
  await load()
  const { useSelectionStore } = await import('./selection-store')
  expect([...useSelectionStore.getState().sessionModelSelections.keys()]).toEqual(['ses_a', 'ses_b'])
})

it('brings the choices of each folder back, but no catalogue, no configuration and nothing of another server', async () => {
  const { browser, load, save } = openBrowser()
  await load()
  const { changeDirectoryConfig, useConfigStore } = await import('../config-store')
  const { testProvider } = await import('../test-catalogue')
  useConfigStore.setState({ configRuntimeKey: 'local', activeDirectoryKey: '/shop' })
  changeDirectoryConfig('/shop', {
    providers: [{ ...testProvider('acme', 'large'), headers: { Authorization: 'top-secret' } }],
    opencodeDefaultModel: 'secret/model',
    currentProviderId: 'acme',
    currentModelId: 'large',
    currentVariantSelection: { override: 'high' },
    selectionSource: 'manual',
  })
  save()
  // The word stands in both the provider's header and the default model, so one search covers the
  // catalogue and the configuration.
  expect([...browser.values.values()].join()).not.toContain('secret')

  await load()
  const restored = (await import('../config-store')).useConfigStore.getState()
  // The variant itself is not stored: 'high' is worked out again from the override.
  expect(restored).toMatchObject({
    activeDirectoryKey: '/shop',
    currentModelId: 'large',
    currentVariant: 'high',
    selectionSource: 'manual',
    providers: [],
  })
  expect(restored.directoryScoped['/shop']).toMatchObject({ currentProviderId: 'acme', currentVariant: 'high' })

  // The same choices under another runtime key must be ignored as a whole, which leaves the store
  // at its blank start.
  const stored = browser.readRecord('config-store')
  browser.writeRecord('config-store', { ...stored?.state, configRuntimeKey: 'other' }, 1)
  await load()
  expect((await import('../config-store')).useConfigStore.getState()).toMatchObject({ activeDirectoryKey: '', currentModelId: '' })
})
