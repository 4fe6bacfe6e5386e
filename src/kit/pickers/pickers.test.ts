/*
 * Checks how models, agents, variants and permission modes are chosen, mostly against the real
 * stores. The largest group replays what a session reports through `followSessionChoice`, mixes in
 * picks by the user, and compares what the window then shows. The stores are shared by the whole
 * module, so that group resets them before each test, and the order of calls within a test is the
 * scenario itself. The other groups cover the model list, agent mentions, permission summaries,
 * the agent offered for work, and the mode for sessions made from others.
 */
import { beforeEach, describe, expect, it } from 'vitest'
import { setAgent } from '../../config/choices/choose-agent'
import { changeDirectoryConfig, useConfigStore } from '../../config/config-store'
import { useSelectionStore } from '../../config/choices/selection-store'
import { rememberSessionChoice } from '../../config/choices/send-choice'
import { forgetSentChoice, noteSentChoice } from '../../config/choices/sent-choices'
import { useRoutingStore } from '../../config/models/routing-store'
import { testAgent, testProvider } from '../../config/test-catalogue'
import { createFakeServer } from '../../runtime/opencode/test-server'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useUIStore } from '../../shell/ui-store'
import { enterNeighbour } from '../../sync/neighbours'
import { usePermissionStore } from '../../sync/requests/permission-store'
import { parseAgentMention } from '../../lib/prompt/agent-mention'
import { summarizePermission } from './agents/agent-permissions'
import { pickWindowAgent } from './agents/pick-agent'
import { applyModelChoice } from './models/apply-model-choice'
import { buildModelSections, filterModelSections, type ModelSection } from './models/model-sections'
import { stepVariant } from './models/step-variant'
import { resolveCopyPermissionMode } from './permission-modes'
import { readWorkWish } from './session-choice-rows'
import { followSessionChoice, restoreSessionSelection, settleSessionAgent } from './session-choice-steps'

/**
 * Variants follow the colon: `large` has low and high, `own-2` has low, and `small` and `secret`
 * have none.
 */
const providers = [testProvider('acme', 'small', 'large:low,high', 'secret'), testProvider('house', 'own-2:low')]

describe('the list of models', () => {
  // Turns `acme/small` into `{ providerID: 'acme', modelID: 'small' }`, the spelling that the
  // preferences use.
  const choice = (key: string) => ({ providerID: key.split('/')[0]!, modelID: key.split('/')[1]! })
  // The favourites hold one model that no provider has and one that is hidden, and `acme/small` is
  // both favourite and recent, so each rule for leaving something out has a case.
  const sections = buildModelSections(providers, {
    favoriteModels: ['gone/x', 'house/own-2', 'acme/secret', 'acme/small'].map(choice),
    recentModels: ['acme/small', 'acme/large'].map(choice),
    hiddenModels: [choice('acme/secret')],
    modelProviderOrder: ['house'],
  })
  const shown = (list: readonly ModelSection[]) => list.map(({ key, entries }) => `${key} ${entries.map(({ modelId }) => modelId).join()}`)

  it('leaves out what is gone or hidden, and lists no favourite as recent', () => {
    // Of four favourites `gone/x` and `acme/secret` drop out, and the rest keep the user's order.
    // `small` is missing from the recent ones as a favourite, yet stays under its provider.
    // `house` comes before `acme` because of `modelProviderOrder`.
    expect(shown(sections)).toEqual(['favorites own-2,small', 'recent large', 'provider:house own-2', 'provider:acme small,large'])
  })

  it('finds by words of the provider and the model', () => {
    // Case does not matter, `own2` finds `own-2` without its hyphen, and one word may match the
    // provider while the other matches the model. Sections left without entries disappear.
    expect(shown(filterModelSections(sections, 'HOUSE own2'))).toEqual(['favorites own-2', 'provider:house own-2'])
  })

  it('goes round the variants through the default', () => {
    const next = (variant?: string) => stepVariant(['low', 'high'], variant, 1)
    // The cycle is null, low, high. Undefined counts as null at 0 and steps to low; high at 2
    // steps to 3, which wraps to 0 and gives null. An unknown variant is treated like the default
    // and also gives low.
    expect([undefined, 'low', 'high', 'other'].map(next)).toEqual(['low', 'high', null, 'low'])
    // Backwards from the default: (0 - 1 + 3) % 3 is 2, which is high.
    expect(stepVariant(['low', 'high'], null, -1)).toBe('high')
  })
})

describe('opening a session', () => {
  // What the session reports it last ran with; it differs from the window's starting choice in
  // agent, model and variant, so taking it over is visible in all three.
  const ran = { agent: 'build', providerID: 'acme', modelID: 'large', variant: 'high', isReported: true }
  // Stands for the user's own pick, from another provider than `ran`.
  const own = { providerID: 'house', modelID: 'own-2' }
  // The provider is left out, as each model id in `providers` occurs just once and identifies it.
  const current = () => {
    const { currentAgentName, currentModelId, currentVariant } = useConfigStore.getState()
    return [currentAgentName, currentModelId, currentVariant]
  }
  beforeEach(() => {
    // `true` replaces the whole state instead of merging, so no field from an earlier test
    // survives.
    useConfigStore.setState({ ...useConfigStore.getInitialState(), activeDirectoryKey: '/shop', settingsDefaultsLoaded: true }, true)
    useSelectionStore.setState(useSelectionStore.getInitialState(), true)
    useRoutingStore.setState(useRoutingStore.getInitialState(), true)
    useUIStore.setState({ routingFeatureAvailable: false })
    useSessionUiStore.setState({ currentSessionId: 's' })
    const loaded = { providers, agents: [testAgent('plan'), testAgent('build')], providersLoaded: true, agentsLoaded: true }
    // Each test starts from agent `plan` with `acme/small` and no variant.
    changeDirectoryConfig('/shop', { ...loaded, currentAgentName: 'plan', currentProviderId: 'acme', currentModelId: 'small' })
    // Every session id is found in the index, so sessions count as known unless a test replaces
    // this.
    enterNeighbour('sessionIndex', { find: (id: string) => ({ id }) } as never)
  })

  it('takes over what it ran with, and waits for a provider that is missing', () => {
    // No provider `later` is loaded, so the report can't be applied yet. The same report with a
    // known provider succeeds on the next line.
    expect(followSessionChoice('s', { ...ran, providerID: 'later' })).toBe(false)
    expect(followSessionChoice('s', ran)).toBe(true)
    expect(current()).toEqual(['build', 'large', 'high'])
  })

  it('comes back to what the user picked and has not sent with yet', () => {
    followSessionChoice('s', ran)
    setAgent('plan')
    rememberSessionChoice('s', { ...own, agent: 'plan', variant: 'low' }, { isModelChosen: true })
    // Moves the window to another agent, as looking at a different session would, so that the
    // expected values can't simply be left over from the pick.
    changeDirectoryConfig('/shop', { currentAgentName: 'build', currentVariantSelection: {} })
    // The same report as before is no news, so the user's pick outranks it.
    followSessionChoice('s', ran)
    expect(current()).toEqual(['plan', 'own-2', 'low'])
  })

  it.each([null, 'plan', 'build'])(
    'keeps the agent that was picked while the session was loading, with its own model, until it is switched elsewhere (before: %s)',
    (before) => {
      // Null stands for a session whose agent has not been followed yet; the other two cases cover
      // an earlier agent equal to the pick and one that differs.
      if (before) useSelectionStore.getState().followSessionAgent('s', before)
      changeDirectoryConfig('/shop', { selectionSource: 'manual' })
      // While the session is loading the index does not know it, and the pick has to be remembered
      // all the same.
      enterNeighbour('sessionIndex', { find: () => undefined } as never)
      pickWindowAgent('s', 'plan')
      const shown = ['build', 'plan', 'build'].map((agent) => {
        followSessionChoice('s', { ...ran, agent })
        return current()
      })
      // The first report of `build` does not undo the pick, and the report of `plan` agrees with
      // it. When `build` comes after that, it is a real switch and is followed. Model and variant
      // are those the session ran with throughout.
      expect(shown).toEqual(['plan', 'plan', 'build'].map((agent) => [agent, 'large', 'high']))
    },
  )

  it('comes back to the variant that went along to another agent', () => {
    followSessionChoice('s', ran)
    // Low is picked under `build`, and the change to `plan` takes it along. It must be remembered
    // for `plan` as well, or the report below would bring back high.
    applyModelChoice({ providerId: 'acme', modelId: 'large' }, 'low')
    pickWindowAgent('s', 'plan')
    changeDirectoryConfig('/shop', { currentAgentName: 'build', currentVariantSelection: {} })
    followSessionChoice('s', ran)
    expect(current()).toEqual(['plan', 'large', 'low'])
  })

  it('follows a switch made elsewhere, with its variant, over all that was remembered', () => {
    followSessionChoice('s', { ...ran, variant: 'low' })
    rememberSessionChoice('s', { ...own, agent: 'build' }, { isModelChosen: true })
    // The agent differs from the one reported before, so this is a switch made elsewhere, and it
    // beats the pick of `own-2` remembered just above.
    followSessionChoice('s', { ...ran, agent: 'plan' })
    expect(current()).toEqual(['plan', 'large', 'high'])
  })

  it('keeps what was picked for the next message when the session reports what an earlier one was sent with', () => {
    followSessionChoice('s', { ...ran, agent: 'plan' })
    // A message that went out with `build` and `small`, before the user picked something else for
    // the next one.
    const sent = { providerID: 'acme', modelID: 'small', agent: 'build' }
    noteSentChoice('s', 'sent', sent)
    // A message that failed is noted and then forgotten, so its choice must play no part in
    // judging the reports that follow.
    noteSentChoice('s', 'failed', { ...own, agent: 'build' })
    forgetSentChoice('s', 'failed')
    rememberSessionChoice('s', { ...own, agent: 'plan' }, { isModelChosen: true })
    // One after the other, as the session is switched.
    const reports = [
      { ...ran, modelID: 'small', variant: undefined, agent: 'plan' },
      { ...sent, isReported: true },
    ]
    // The last report is repeated on purpose: recognising it as the sent message has to work more
    // than once.
    for (const report of [...reports, reports[1]!]) followSessionChoice('s', report)
    expect(current()).toEqual(['plan', 'own-2', undefined])
    // `large` matches nothing that was sent here, so the model is taken over. The agent `build`
    // was already the last one reported and is no switch, so the picked `plan` stays.
    followSessionChoice('s', ran)
    expect(current()).toEqual(['plan', 'large', 'high'])
    followSessionChoice('s', { ...ran, agent: 'plan' })
    // After a report of `plan`, `build` is a change of agent again, and now it is followed.
    followSessionChoice('s', ran)
    expect(current()).toEqual(['build', 'large', 'high'])
  })

  it('leaves the model to the server where another window does, unless one was picked here since', () => {
    useUIStore.setState({ routingFeatureAvailable: true })
    // Plays one automatic choice: the routing store gets a decision for the session, and the
    // session then reports running with that very model.
    const decide = (modelID: string) => {
      const model = { providerID: 'acme', modelID }
      const decision = { sessionId: 's', categoryId: null, model, variant: null, agent: null, ownAgent: null }
      useRoutingStore.setState({ loaded: true, autoReady: true, decisions: { s: decision } })
      followSessionChoice('s', { ...ran, ...model, variant: undefined })
    }
    followSessionChoice('s', ran)
    decide('small')
    // The report matches the decision, so the window shows the automatic model and not `small`.
    expect(current()).toEqual(['build', 'auto', expect.anything()])
    // `large` is not what the server decided, so somebody chose it by hand elsewhere, and the
    // window leaves the automatic model.
    followSessionChoice('s', ran)
    expect(current()).toEqual(['build', 'large', 'high'])
    decide('small')
    rememberSessionChoice('s', { ...own, agent: 'build' }, { isModelChosen: true })
    // A new decision does not push aside the model that was picked here after the previous one.
    decide('large')
    expect(current()).toEqual(['build', 'own-2', undefined])
    for (const modelID of ['small', 'large']) followSessionChoice('s', { ...ran, modelID })
    expect(current()).toEqual(['build', 'large', 'high'])
  })

  it('takes no model that the server has chosen meanwhile for a pick of the user', async () => {
    // Answers the reload below, which the test keeps in flight while the session goes on
    // reporting.
    createFakeServer({ 'GET /api/morvalen/routing': { available: true, autoReady: true } })
    useUIStore.setState({ routingFeatureAvailable: true })
    const decision = { sessionId: 's', categoryId: null, model: { providerID: 'acme', modelID: 'small' }, variant: null }
    useRoutingStore.setState({ loaded: true, autoReady: true, decisions: { s: { ...decision, agent: null, ownAgent: null } } })
    followSessionChoice('s', { ...ran, modelID: 'small' })
    // Not awaited yet: the next steps have to happen while the decisions held here may be out of
    // date.
    const reload = useRoutingStore.getState().reload()
    // `large` differs from the known decision of `small`, which could mean a pick or a newer
    // decision. While the reload runs that is open, so the report is not applied.
    expect(followSessionChoice('s', ran)).toBe(false)
    // A look at another session meanwhile.
    changeDirectoryConfig('/shop', { currentProviderId: 'acme', currentModelId: 'small' })
    // Restoring in the meantime still gives the automatic model, not the `small` that the window
    // was showing.
    expect([restoreSessionSelection('s'), ...current()]).toEqual(['resolved', 'build', 'auto', undefined])
    await reload
    // With the reload finished the same report is judged again, and the window stays with the
    // automatic model.
    followSessionChoice('s', ran)
    expect(current()).toEqual(['build', 'auto', undefined])
  })

  it('drops a saved automatic model that the server no longer offers', () => {
    // The setup has turned the routing feature off, so this saved choice can't be honoured and the
    // reported model is used.
    useSelectionStore.getState().saveSessionModelSelection('s', 'morvalen', 'auto')
    followSessionChoice('s', ran)
    expect(current()).toEqual(['build', 'large', 'high'])
  })

  it('without a past restores what was saved, else keeps what is current unless that agent is gone', () => {
    // Nothing was saved for this session, so there is nothing to restore and the current choice
    // must remain.
    expect(restoreSessionSelection('s')).toBe('nothing')
    settleSessionAgent('s')
    expect(current()).toEqual(['plan', 'small', undefined])
    changeDirectoryConfig('/shop', { currentAgentName: 'removed' })
    settleSessionAgent('s')
    rememberSessionChoice('s', { ...own, agent: 'build', variant: 'low' }, { isModelChosen: true })
    // What was saved in the meantime is now found and restored whole, with agent, model and
    // variant.
    expect([restoreSessionSelection('s'), ...current()]).toEqual(['resolved', 'build', 'own-2', 'low'])
  })

  it('changes nothing for a model that is not there', () => {
    // The provider exists but has no model `x`. The refusal must leave agent, model and variant as
    // they were.
    expect([applyModelChoice({ providerId: 'house', modelId: 'x' }), ...current()]).toEqual(['model-missing', 'plan', 'small', undefined])
  })
})

it.each([
  ['please @Review this.', { name: 'review', source: { value: '@Review', start: 7, end: 14 } }],
  ['@c++ then @review.', { name: 'review', source: { value: '@review', start: 10, end: 17 } }],
  ['@reviewer me@review @review.md @review/a.ts @build', null],
])('finds the agent that %j calls in', (text, mention) => {
  const agents = [
    { name: 'build', mode: 'primary' },
    { name: 'review', mode: 'subagent' },
    { name: 'c++', mode: 'all' },
  ] as const
  expect(parseAgentMention(text, agents).mention).toEqual(mention)
})

it("sums up an agent's rules by the last that counts", () => {
  const rules = [
    ['*', '*', 'allow'],
    ['shell', 'ls', 'allow'],
    ['edit', '*.md', 'allow'],
    ['edit', '*', 'deny'],
  ] as const
  const permissions = rules.map(([action, resource, effect]) => ({ action, resource, effect }))
  // `webfetch` meets just the rule for everything. `shell` also has a rule for a single command,
  // so no one word sums it up and it is custom. For `edit` the later rule for all files overrides
  // the one for `*.md`, which leaves deny.
  expect(['webfetch', 'shell', 'edit'].map((action) => summarizePermission(permissions, action))).toEqual(['allow', 'custom', 'deny'])
})

describe('work that changes files', () => {
  const rule = (resource: string, effect: 'allow' | 'deny') => ({ action: 'edit', resource, effect })
  // Everything is allowed, then editing is denied, then allowed again under `plans/`. Such an
  // agent can write its plans but not change other files.
  const planner = { permissions: [{ ...rule('*', 'allow'), action: '*' }, rule('*', 'deny'), rule('plans/*', 'allow')] }
  const agents = [testAgent('plan', planner), testAgent('helper', { mode: 'subagent' }), testAgent('docs'), testAgent('build')]

  it.each([
    ['docs', 'build', 'docs'],
    ['plan', 'docs', 'docs'],
    // Whoever always begins with a plan.
    ['plan', 'plan', 'build'],
  ])(
    'from the composer of %s, where new sessions begin with %s, it is offered to %s',
    (currentAgentName, settingsDefaultAgent, offered) => {
      const model = { currentProviderId: 'acme', currentModelId: 'small' }
      useConfigStore.setState({ activeDirectoryKey: '/shop', settingsDefaultAgent, directoryScoped: {} })
      changeDirectoryConfig('/shop', { agents, currentAgentName, ...model })
      // `docs` may edit and is kept. From `plan` the offer goes to the default agent of the
      // settings, and where that is `plan` too, to `build`, although `docs` stands earlier in the
      // list.
      expect(readWorkWish(null, '/shop').agent).toBe(offered)
      // Nobody has asked yet who works there.
      expect(readWorkWish(null, '/harbor').agent).not.toBe('plan')
    },
  )
})

// The more careful of the two modes wins, whichever side it comes from, in the order ask, safety,
// auto. In the third row the source has safety and new sessions have auto; ask fits neither, so
// safety is the first match.
it.each([
  ['ask', 'auto', 'ask'],
  ['auto', 'ask', 'ask'],
  ['safety', 'auto', 'safety'],
  ['auto', 'auto', 'auto'],
] as const)('what is made of a session that has "%s" where new ones have "%s" gets "%s"', (ofSource, permissionDefaultMode, mode) => {
  usePermissionStore.setState({ modes: { source: ofSource } })
  useUIStore.setState({ permissionDefaultMode })
  expect(resolveCopyPermissionMode('source')).toBe(mode)
})

it('what is made of several sessions is as careful as the most careful of them', () => {
  usePermissionStore.setState({ modes: { bold: 'auto', careful: 'ask' } })
  useUIStore.setState({ permissionDefaultMode: 'auto' })
  // New sessions have auto here, so `bold` alone keeps auto. Adding `careful` brings in ask, which
  // is looked for first.
  expect([resolveCopyPermissionMode('bold'), resolveCopyPermissionMode('bold', 'careful')]).toEqual(['auto', 'ask'])
})
