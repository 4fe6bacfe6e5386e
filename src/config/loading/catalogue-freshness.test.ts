/*
 * Exercises the catalogue cache in local storage together with the bookkeeping that decides how
 * far its lists can be trusted. Tests write lists for a folder, then read them back, fill the
 * configuration store from them, or ask whether an answer should be held. The freshness times and
 * the unconfirmed lists live in module variables that outlast a test, under keys that contain the
 * runtime key. That is why each test needs a runtime key of its own.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest'
import { changeRuntimeState } from '../../runtime/endpoint-state'
import { getLocalStorage } from '../../runtime/storage'
import { changeDirectoryConfig, getDirectoryConfig, useConfigStore } from '../config-store'
import { testAgent, testProvider } from '../test-catalogue'
import { readCatalogCacheStore, readCachedCatalogue, writeCachedCatalogue } from './catalogue-cache'
import {
  getCatalogueGeneration,
  hydrateFromCatalogCache,
  isCatalogueFresh,
  markCatalogueOutdated,
  rememberLoadedCatalogue,
  shouldHoldAnswer,
} from './catalogue-freshness'

const providers = [testProvider('acme', 'small', 'large:high')]
const agents = [testAgent('build')]
let server = 0

beforeEach(() => {
  // Freshness is measured with Date.now(), which the fake timers replace, so a minute can pass at
  // once.
  vi.useFakeTimers()
  useConfigStore.setState(useConfigStore.getInitialState(), true)
  // Another server each time: what a page read of one it keeps.
  changeRuntimeState({ runtimeKey: `server ${(server += 1)}` })
})
afterEach(() => vi.useRealTimers())

it('keeps names, variants and prices, but neither keys nor headers nor prompts', () => {
  const secret = { headers: { Authorization: 'top-secret' }, settings: { apiKey: 'top-secret' }, body: { token: 'top-secret' } }
  const full = providers.map((provider) => {
    const models = provider.models.map((model) => {
      return { ...model, ...secret, variants: model.variants.map((variant) => ({ ...variant, ...secret })) }
    })
    return { ...provider, ...secret, models }
  })
  writeCachedCatalogue('/shop', { providers: full, defaultProviders: { acme: 'small' } })
  // This write names only agents. The providers written just before must survive it, as the last
  // expectation shows.
  writeCachedCatalogue('/shop', { agents: [{ ...agents[0]!, request: secret, system: 'top-secret' }] })
  // Looks at the raw text, since reading it back could strip fields that the storage still holds.
  expect(getLocalStorage().getItem('morvalen.catalogCache')).not.toContain('top-secret')
  expect(readCachedCatalogue('/shop')).toEqual({ providers, defaultProviders: { acme: 'small' }, agents })
})

it('leaves room in the browser when providers have many models: the folders of longest ago go', () => {
  const many = [testProvider('market', ...Array.from({ length: 800 }, (_, index) => `model-${index}`))]
  for (const folder of ['/a', '/b', '/c', '/d']) writeCachedCatalogue(folder, { providers: many, defaultProviders: {} })
  // Of four folders written in turn, the two latest remain, and the older of them comes first.
  expect(Object.keys(readCatalogCacheStore().runtimes[`server ${server}`]!.entries)).toEqual(['/c', '/d'])
})

it('reads a foreign or damaged value as empty', () => {
  const entries = { '/shop': { providers: [{}], agents } }
  const runtimes = { [`server ${server}`]: { updatedAt: 0, entries } }
  const read = (text: string) => {
    getLocalStorage().setItem('morvalen.catalogCache', text)
    const [{ runtimes: found }, cached] = [readCatalogCacheStore(), readCachedCatalogue('/shop')]
    return [Object.keys(found).length, cached]
  }
  // The empty provider object costs the folder its providers, while the valid agents beside it are
  // kept.
  expect(read(JSON.stringify({ version: 2, runtimes }))).toEqual([1, { agents }])
  changeRuntimeState({ runtimeKey: `server ${(server += 1)}` })
  expect(read(JSON.stringify({ version: 1, runtimes }))).toEqual([0, {}])
  expect(read('{')).toEqual([0, {}])
})

it('fills only lists that are empty, and does not take them for loaded', () => {
  writeCachedCatalogue('/shop', { providers, defaultProviders: {} })
  writeCachedCatalogue('/shop', { agents })
  useConfigStore.setState({ activeDirectoryKey: '/shop' })
  // An empty list that counts as loaded is a real answer, so the cached agents must not replace
  // it.
  changeDirectoryConfig('/shop', { agentsLoaded: true })
  hydrateFromCatalogCache('/shop')
  expect(useConfigStore.getState()).toMatchObject({ providers, providersLoaded: false, agents: [] })
  expect(getDirectoryConfig('/shop')).toMatchObject({ providers, agents: [] })
})

it('holds an answer that is shorter than the cache, but not for ever', () => {
  expect(shouldHoldAnswer('providers', '/shop', 0)).toBe(false)
  writeCachedCatalogue('/shop', { providers, defaultProviders: {} })
  hydrateFromCatalogCache('/shop')
  // The cache holds two models and each answer has one. Holds go from 0 to 1 to 2; the third call
  // finds the limit reached, forgets the cached size and lets the answer through.
  expect([1, 1, 1].map((size) => shouldHoldAnswer('providers', '/shop', size))).toEqual([true, true, false])
})

it('forgets that lists are fresh after a while, and when they changed during the load', () => {
  rememberLoadedCatalogue('agents', '/shop', getCatalogueGeneration(), { agents })
  expect([isCatalogueFresh('agents', '/shop'), isCatalogueFresh('providers', '/shop')]).toEqual([true, false])
  // The end of freshness is exclusive: exactly 60,000 ms after loading, the list is no longer
  // fresh.
  vi.advanceTimersByTime(60_000)
  expect(isCatalogueFresh('agents', '/shop')).toBe(false)

  const generation = getCatalogueGeneration()
  markCatalogueOutdated('agents')
  // The generation was taken before the change, so this returns early. It neither renews the
  // freshness nor overwrites the cached agents with the empty list.
  rememberLoadedCatalogue('agents', '/shop', generation, { agents: [] })
  expect(isCatalogueFresh('agents', '/shop')).toBe(false)
  expect(readCachedCatalogue('/shop')).toEqual({ agents })
})
