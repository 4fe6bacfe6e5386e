/*
 * Runs the choice of agent, model and variant against the real stores, with only the loading of
 * settings replaced. Before each test `/shop` becomes the active folder and gets its defaults from
 * a small catalogue, while `/blog` has the same catalogue but no choice yet. The tests then change
 * one thing, such as the agent, the folder, the server or the configuration, and mostly compare
 * the four values that `choice` reads from the top of the state. Per-folder entries are checked
 * directly where the active folder isn't the one in question.
 */
import { beforeEach, describe, expect, it, vi } from 'vitest'
import { resetStoresForRuntimeSwitch } from '../../runtime/switch-reset'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { activateDirectory } from '../loading/activate-directory'
import { installConfigListeners } from '../loading/config-listeners'
import { applyDefaultModelAgentSelection } from './apply-defaults'
import { dropStaleAutoSelection, setAgent } from './choose-agent'
import { setCurrentVariant, setModel, setProvider } from './choose-model'
import { changeDirectoryConfig, getDirectoryConfig, useConfigStore } from '../config-store'
import { publishDirectoryConfig } from '../opencode-configs'
import { invalidateProviderCache } from '../models/load-providers'
import { useRoutingStore } from '../models/routing-store'
import { useSelectionStore } from './selection-store'
import { loadSessionDefaults } from './session-defaults'
import { testAgent, testProvider } from '../test-catalogue'

// Vitest hoists this above the imports, so the modules under test get the replaced `loadSettings`
// too. The rest of the module stays real because the original is spread first.
vi.mock('../../runtime/settings/settings-record', async (original) => ({
  ...(await original<object>()),
  loadSettings: async () => ({ defaultAgent: 'build' }),
}))

/**
 * Taken before a test has run. `beforeEach` builds on it.
 */
const initialState = useConfigStore.getInitialState()
/**
 * The order matters: `acme/small` is the first model of the first provider, and the tests expect
 * it wherever nothing states a preference. Of the agents only `plan` brings a model of its own.
 */
const catalogue = {
  providers: [testProvider('acme', 'small', 'large:low,high'), testProvider('house', 'own:low,deep')],
  providersLoaded: true,
  agents: [testAgent('build'), testAgent('plan', { model: { providerID: 'house', id: 'own', variant: 'deep' } }), testAgent('ask')],
  agentsLoaded: true,
}

// Done once for all tests. The routing test at the end relies on such listening, as it only
// changes a store and then expects a new model.
installConfigListeners()

beforeEach(() => {
  // `true` replaces the state instead of merging into it; otherwise folder entries that an earlier
  // test made would survive.
  useConfigStore.setState({ ...initialState, activeDirectoryKey: '/shop', settingsDefaultsLoaded: true }, true)
  useSelectionStore.setState(useSelectionStore.getInitialState(), true)
  // Without a session `setAgent` has nothing to remember or look up, so tests about remembering
  // set `ses` themselves.
  useSessionUiStore.setState({ currentSessionId: null })
  useProjectsStore.setState({ projects: [{ id: 'shop', path: '/shop' }] })
  changeDirectoryConfig('/shop', catalogue)
  // No defaults are applied here, so `/blog` has neither agent nor model, just the inherited
  // `low`. Tests that switch folders depend on that difference.
  changeDirectoryConfig('/blog', { ...catalogue, currentVariantSelection: { inherited: 'low' } })
  applyDefaultModelAgentSelection()
})

/**
 * Reads the top of the state, which mirrors the active folder. A folder without provider and model
 * gives `/`.
 */
const choice = () => {
  const state = useConfigStore.getState()
  return [state.currentAgentName, `${state.currentProviderId}/${state.currentModelId}`, state.currentVariant, state.selectionSource]
}

it('keeps the active folder and the top of the state alike', () => {
  setProvider('house')
  expect(getDirectoryConfig('/shop')).toMatchObject({ currentModelId: 'own', selectionSource: 'manual' })
  const listener = vi.fn()
  const stop = useConfigStore.subscribe(listener)
  // Subscribers must hear nothing in either case: the first call sets the values that are already
  // there, the second returns before it changes anything.
  setProvider('house')
  setProvider('unknown')
  stop()
  expect(listener).not.toHaveBeenCalled()
  invalidateProviderCache('/blog')
  // Emptying the catalogue of `/blog` must leave the two providers of the active folder alone.
  expect([useConfigStore.getState().providers.length, getDirectoryConfig('/blog').providers.length]).toEqual([2, 0])
})

// With `lastSelectedModel` null, `readFallbackPreferences` leaves out the recent models as well,
// so `house/own` doesn't count and `acme/small` wins.
it('begins with the model last taken for a chat, not with one taken for something else', () => {
  useUIStore.setState({ recentModels: [{ providerID: 'house', modelID: 'own' }], lastSelectedModel: null })
  applyDefaultModelAgentSelection()
  expect(choice()[1]).toBe('acme/small')
  useUIStore.setState({ lastSelectedModel: { providerID: 'acme', modelID: 'large' } })
  applyDefaultModelAgentSelection()
  expect(choice()[1]).toBe('acme/large')
  // `beforeEach` doesn't reset the UI store, so these models would be preferred in later tests
  // too.
  useUIStore.setState({ recentModels: [], lastSelectedModel: null })
})

it.each([
  ['ask', [], 'ask'],
  ['ask', catalogue.agents, 'ask'],
  [undefined, [], 'build'],
  ['gone', catalogue.agents, 'build'],
])("saved settings don't replace the project's own agent (%s)", async (defaultAgent, agents, expected) => {
  // The saved settings say `build`. The project's `ask` wins even while the agents are unknown,
  // but `gone` loses once the list is there and doesn't contain it.
  useProjectsStore.setState({ projects: [{ id: 'shop', path: '/shop', defaultAgent }] })
  changeDirectoryConfig('/shop', { agents, currentAgentName: undefined })
  await loadSessionDefaults()
  expect(choice()[0]).toBe(expected)
})

describe('setAgent', () => {
  it('brings the model of the agent, and its variant', () => {
    setAgent('plan')
    expect(choice()).toEqual(['plan', 'house/own', 'deep', 'auto'])
    // `keepModel` changes the agent alone: `house/own` and `deep` stay although they came with
    // `plan`.
    setAgent('build', { keepModel: true })
    expect(choice()).toEqual(['build', 'house/own', 'deep', 'auto'])
  })

  it('leaves the model that the user chose with an agent that has none, and remembers it', () => {
    useSessionUiStore.setState({ currentSessionId: 'ses' })
    setModel('large')
    setAgent('ask')
    expect(choice()).toEqual(['ask', 'acme/large', undefined, 'manual'])
    expect(useSelectionStore.getState().getAgentModelForSession('ses', 'ask')).toEqual({ providerId: 'acme', modelId: 'large' })
    // `plan` brings `house/own` in between. Only the memory of the session can bring `acme/large`
    // back, and a remembered model counts as `manual`.
    setAgent('plan')
    setAgent('ask')
    expect(choice()).toEqual(['ask', 'acme/large', undefined, 'manual'])
  })

  it("goes back to the user's default when the model came with the agent before", () => {
    useConfigStore.setState({ settingsDefaultModel: 'acme/large', settingsDefaultVariant: 'low' })
    // `house/own` is the model of `plan`, so it leaves with that agent, and the preset
    // `acme/large` with `low` follows.
    setAgent('plan')
    setAgent('ask')
    expect(choice()).toEqual(['ask', 'acme/large', 'low', 'auto'])
  })
})

describe('activateDirectory', () => {
  it('shows the choice of the other folder, and comes back to this one', async () => {
    setModel('large')
    // The trailing slash must lead to the same folder entry as `/blog`.
    await activateDirectory('/blog/')
    expect(choice()).toEqual([undefined, '/', 'low', 'auto'])
    await activateDirectory('/shop')
    expect(choice()).toEqual(['build', 'acme/large', undefined, 'manual'])
  })

  it("takes the user's model along when asked to, else at least the variant", async () => {
    setCurrentVariant('high')
    await activateDirectory('/blog', { preserveManualModel: true })
    // The user's `high` travels as the override, while the inherited `low` of the folder stays
    // beneath it.
    expect(useConfigStore.getState().currentVariantSelection).toEqual({ override: 'high', inherited: 'low' })
    setProvider('acme')
    setModel('large')
    await activateDirectory('/new', { preserveManualModel: true })
    expect(choice()).toEqual([undefined, 'acme/large', 'high', 'manual'])
    expect(getDirectoryConfig('/new').currentModelId).toBe('large')
  })

  // What a session in the other folder used last is no choice for the message that comes along.
  it.each([
    ['a chosen agent and the model that it brought', () => setAgent('plan'), ['plan', 'house/own', 'deep', 'auto']],
    ['no agent where none was chosen', () => setModel('large'), ['build', 'acme/large', undefined, 'manual']],
  ])('takes along %s', async (_what, choose, expected) => {
    // Gives `/blog` an agent of its own that must not win over what comes along. The empty
    // selection removes the `low` from `beforeEach`, since the second row expects no variant.
    changeDirectoryConfig('/blog', { currentAgentName: 'ask', agentSelectionSource: 'manual', currentVariantSelection: {} })
    choose()
    await activateDirectory('/blog', { preserveManualModel: true })
    expect(choice()).toEqual(expected)
    // The way back must not change the choice either.
    await activateDirectory('/shop', { preserveManualModel: true })
    expect(choice()).toEqual(expected)
  })
})

it('keeps the choices of each server apart, also in folders of the same path', () => {
  const goTo = (runtimeKey: string, previousRuntimeKey: string) => {
    resetStoresForRuntimeSwitch({ runtimeKey, previousRuntimeKey, apiBaseUrl: '', previousApiBaseUrl: '' })
  }
  setAgent('ask')
  setModel('large')
  // The choices are put away under `home`, the key being left, and the second call asks for them
  // by that key.
  goTo('other', 'home')
  expect(getDirectoryConfig('/shop')).toMatchObject({ currentModelId: '', selectionSource: 'auto' })
  goTo('home', 'other')
  expect(getDirectoryConfig('/shop')).toMatchObject({ currentAgentName: 'ask', currentModelId: 'large', selectionSource: 'manual' })
  // Only the choices come back, not the catalogue, which has to be loaded again.
  expect(getDirectoryConfig('/shop').providers).toEqual([])
})

it("follows OpenCode's configuration of a folder, except where the user chose", () => {
  // The spaces around `ask` test the trimming, and the model given as an object must end up as the
  // reference `acme/large#high`.
  const config = { default_agent: ' ask ', model: { providerID: 'acme', model: 'large', variant: 'high' } }
  changeDirectoryConfig('/blog', { currentVariantSelection: {} })
  publishDirectoryConfig('/blog', config)
  expect(getDirectoryConfig('/blog')).toMatchObject({ currentAgentName: 'ask', currentModelId: 'large', currentVariant: 'high' })
  setModel('small')
  publishDirectoryConfig('/shop', config)
  // The agent stays `build` too, although only the model was chosen by hand. The new default is
  // still recorded, as the next line shows.
  expect(choice()).toEqual(['build', 'acme/small', undefined, 'manual'])
  expect(useConfigStore.getState().opencodeDefaultModel).toBe('acme/large#high')
})

it('drops the automatic model as soon as the server stops to route, not before it has said so', () => {
  useUIStore.setState({ routingFeatureAvailable: true })
  changeDirectoryConfig('/shop', { currentProviderId: 'morvalen', currentModelId: 'auto', selectionSource: 'manual' })
  // The routing store hasn't loaded yet, so the automatic model may still be valid and has to
  // stay.
  dropStaleAutoSelection()
  expect(choice()[1]).toBe('morvalen/auto')
  useSessionUiStore.setState({ currentSessionId: 'ses' })
  // Nothing is called by hand here: the change of the store alone must bring the replacement, even
  // though the automatic model was a `manual` choice.
  useRoutingStore.setState({ loaded: true, autoReady: false })
  expect(choice()).toEqual(['build', 'acme/small', undefined, 'auto'])
  expect(useSelectionStore.getState().getSessionModelSelection('ses')).toEqual({ providerId: 'acme', modelId: 'small' })
})
