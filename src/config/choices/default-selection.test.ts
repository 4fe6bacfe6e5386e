/*
 * Pins down which agent, model and thinking variant win when several sources name one or none
 * does. One small catalogue of two providers and four agents serves most cases, and the table rows
 * state the inputs they are about. The cases go from agent and model together, through a known
 * list of providers and the last-resort model, to what a manual choice keeps and which variant
 * fits.
 */
import { describe, expect, it } from 'vitest'
import {
  keepManualSelection,
  pickFallbackModel,
  resolveDefaultSelection,
  resolveProviderSelection,
  resolveVariantSelection,
  type DefaultSelectionInput,
} from './default-selection'
import { testAgent, testProvider } from '../test-catalogue'

/**
 * After the colon stand a model's variants: large has low and high, own has deep, small has none.
 * Order matters: acme/small comes first and is therefore the guess when nothing else decides.
 */
const providers = [testProvider('acme', 'small', 'large:low,high'), testProvider('house', 'own:deep')]
const fallbackPreferences = { hiddenModels: [], preferredModels: [] }
/**
 * plan stands before build, so a result of build shows that the name wins over the position.
 * helper comes first so that a slice of one leaves just a subagent.
 */
const agents = [
  testAgent('helper', { mode: 'subagent' }),
  testAgent('secret', { hidden: true }),
  testAgent('plan', { model: { providerID: 'house', id: 'own', variant: 'deep' } }),
  testAgent('build'),
]

describe('resolveDefaultSelection', () => {
  const plan = { agentName: 'plan' }
  // Rows with allowFallback false expect an agent alone, which shows that no model was guessed.
  // With the automatic model unusable its preset is dropped, build brings no model, OpenCode names
  // none and nothing is preferred, so the first listed model, acme/small, is left.
  it.each<[string, Partial<DefaultSelectionInput>, object]>([
    ['nothing set: "build" and the first model', {}, { agentName: 'build', providerId: 'acme', modelId: 'small' }],
    [
      'the project before the user, each with its own variant',
      {
        projectDefaultModel: 'acme/large',
        projectDefaultVariant: 'low',
        settingsDefaultModel: 'acme/small',
        settingsDefaultVariant: 'high',
      },
      { agentName: 'build', providerId: 'acme', modelId: 'large', variant: 'low' },
    ],
    [
      'a variant that the model lacks goes',
      { settingsDefaultModel: 'acme/small', settingsDefaultVariant: 'high' },
      { agentName: 'build', providerId: 'acme', modelId: 'small' },
    ],
    [
      'a model that is not listed is taken as it is',
      { settingsDefaultModel: 'away/some/model', settingsDefaultVariant: 'high' },
      { agentName: 'build', providerId: 'away', modelId: 'some/model', variant: 'high' },
    ],
    ['the agent brings its model', { settingsDefaultAgent: 'plan' }, { ...plan, providerId: 'house', modelId: 'own', variant: 'deep' }],
    [
      "the user's model before the agent's",
      { settingsDefaultAgent: 'plan', settingsDefaultModel: 'acme/large' },
      { ...plan, providerId: 'acme', modelId: 'large' },
    ],
    [
      "OpenCode's defaults",
      { opencodeDefaultAgent: 'build', opencodeDefaultModel: 'acme/large#high' },
      { agentName: 'build', providerId: 'acme', modelId: 'large', variant: 'high' },
    ],
    ['a user may name a hidden agent', { projectDefaultAgent: 'secret', allowFallback: false }, { agentName: 'secret' }],
    ['OpenCode may not', { opencodeDefaultAgent: 'secret', allowFallback: false }, { agentName: 'build' }],
    ['nor a subagent', { opencodeDefaultAgent: 'helper', allowFallback: false }, { agentName: 'build' }],
    ['an unknown agent counts for nothing', { settingsDefaultAgent: 'gone', allowFallback: false }, { agentName: 'build' }],
    [
      'without any agent the name is kept for later',
      { agents: [], settingsDefaultAgent: 'gone', settingsDefaultModel: 'acme/small' },
      { agentName: 'gone', providerId: 'acme', modelId: 'small' },
    ],
    ['only subagents', { agents: agents.slice(0, 1), allowFallback: false }, { agentName: 'helper' }],
    [
      'the automatic model while the server does not route',
      { settingsDefaultModel: 'morvalen/auto', isAutoUnusable: true },
      { agentName: 'build', providerId: 'acme', modelId: 'small' },
    ],
    [
      'the model used last, unless it is hidden',
      {
        fallbackPreferences: {
          hiddenModels: [{ providerID: 'house', modelID: 'own' }],
          preferredModels: [
            { providerID: 'house', modelID: 'own' },
            { providerID: 'acme', modelID: 'large' },
          ],
        },
      },
      { agentName: 'build', providerId: 'acme', modelId: 'large' },
    ],
  ])('%s', (_case, input, expected) => {
    // The row is spread last, so it can also replace the agents or the preferences.
    expect(resolveDefaultSelection({ agents, providers, fallbackPreferences, ...input })).toEqual(expected)
  })
})

describe('resolveProviderSelection', () => {
  // acme is listed but has no model called retired, so this choice survives only through
  // preserveCurrent.
  const gone = { providerId: 'acme', modelId: 'retired', variant: 'high' }
  // A preserved choice comes back whole, with its variant unchecked; a replaced one loses its
  // variant, as house/own shows. An unusable automatic model gets past preserveCurrent, is not
  // listed and has no default behind it, so the guess acme/small follows.
  it.each<[string, Partial<Parameters<typeof resolveProviderSelection>[0]>, object | undefined]>([
    ['keeps what is listed, with a variant it has', { current: { ...gone, modelId: 'large' } }, { ...gone, modelId: 'large' }],
    ['keeps what the user chose although it is gone', { current: gone, preserveCurrent: true }, gone],
    ['replaces what was chosen for the user', { current: gone, defaultModel: 'house/own' }, { providerId: 'house', modelId: 'own' }],
    ['guesses nothing before the defaults are known', { current: gone, allowFallback: false }, undefined],
    [
      'gives up the automatic model, also one that the user chose',
      { current: { providerId: 'morvalen', modelId: 'auto' }, preserveCurrent: true, isAutoUnusable: true },
      { providerId: 'acme', modelId: 'small' },
    ],
  ])('%s', (_case, input, expected) => {
    expect(resolveProviderSelection({ providers, allowFallback: true, fallbackPreferences, ...input })).toEqual(expected)
  })
})

it('picks a fallback: the free model, else the first that is not hidden, else any', () => {
  // Beside other providers it is put last, so picking it shows that its ids count and not its
  // place.
  const free = testProvider('opencode', 'big-pickle')
  const hide = (...models: [string, string][]) => models.map(([providerID, modelID]) => ({ providerID, modelID }))
  const pick = (list: typeof providers, hidden: ReturnType<typeof hide>) => pickFallbackModel(list, hidden)?.modelId
  // When all models are hidden, as in the third and fifth picks, a hidden one still beats none:
  // big-pickle where it is listed, otherwise the first model, small.
  expect([
    pick([...providers, free], []),
    pick([...providers, free], hide(['opencode', 'big-pickle'])),
    pick([free], hide(['opencode', 'big-pickle'])),
    pick(providers, hide(['acme', 'small'])),
    pick(providers, hide(['acme', 'small'], ['acme', 'large'], ['house', 'own'])),
    pick([], []),
  ]).toEqual(['big-pickle', 'small', 'big-pickle', 'large', 'small', undefined])
})

describe('keepManualSelection', () => {
  const resolved = { agentName: 'build', providerId: 'acme', modelId: 'small' }
  const chosen = { agentName: 'plan', providerId: 'house', modelId: 'own', variant: 'deep' }
  // Empty strings count as no model, so the resolved one fills in while plan stays.
  const noModel = { agentName: 'plan', providerId: '', modelId: '' }
  // An agent picked by hand also keeps the model beside it, yet selectionSource stays auto,
  // because it is passed on from the current choice.
  it.each([
    ['nothing by hand', chosen, 'auto', 'auto', { ...resolved, selectionSource: 'auto' }],
    ['the model by hand', chosen, 'manual', 'auto', { ...chosen, selectionSource: 'manual' }],
    ['the agent by hand', chosen, 'auto', 'manual', { ...chosen, selectionSource: 'auto' }],
    ['the agent by hand, no model yet', noModel, 'auto', 'manual', { ...resolved, agentName: 'plan', selectionSource: 'auto' }],
  ] as const)('%s', (_case, current, selectionSource, agentSelectionSource, expected) => {
    expect(keepManualSelection({ ...current, selectionSource, agentSelectionSource }, resolved)).toEqual(expected)
  })
})

it('finds the thinking variant for a model that an agent brings', () => {
  const resolve = (modelId: string, wishes: (string | undefined)[], overrides: (string | null | undefined)[] = []) =>
    resolveVariantSelection({ providers, model: { providerId: 'acme', modelId }, wishes, overrides })
  // small is listed without variants, so wishes and overrides are both dropped.
  expect(resolve('small', ['high'], ['low'])).toEqual({})
  // large lacks deep, so both searches go on: null ends the one as an explicit none, low the
  // other.
  expect(resolve('large', ['deep', 'low'], ['deep', null])).toEqual({ override: null, inherited: 'low' })
  expect(resolve('large', [undefined, 'low'], [undefined, 'high'])).toEqual({ override: 'high', inherited: 'low' })
  // An unlisted model can't be checked, so deep passes. toEqual ignores the override, which is
  // undefined here.
  expect(resolve('unknown', ['deep'])).toEqual({ inherited: 'deep' })
})
