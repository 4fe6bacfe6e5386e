/*
 * Fills the limits store by hand and checks which providers, figures and notes buildTrayUsage
 * takes from it. Each provider stands for one case, and only two of the five may appear.
 */
import { expect, it } from 'vitest'
import type { LimitProvider, ProviderLimit } from '../../contract/usage'
import { type LimitsEntry, useLimitsStore } from '../../usage/limits/limits-store'
import { buildTrayUsage } from './tray-usage'

const provider = (id: string, source: LimitProvider['source'] = 'saved'): LimitProvider => ({
  id,
  name: id.toUpperCase(),
  access: 'key',
  source,
  place: '',
})
const limit = (usedPercent: number, model: string | null = null): ProviderLimit => ({
  kind: 'time',
  seconds: 18_000,
  model,
  usedPercent,
  resetAt: null,
  left: null,
})
const entry = (limits: ProviderLimit[], failure: LimitsEntry['failure'] = null): LimitsEntry => ({
  isLoading: false,
  failure,
  limits: { state: 'read', plan: null, limits, fetchedAt: 0 },
})

it('shows in the menu what the work status shows, and why a figure may be old', () => {
  // "hidden" is not watched, "keyless" has no source, and for "unread" there is no entry yet. Of
  // the models of "a" only "small" is watched, so "large" drops out.
  useLimitsStore.setState({
    providers: [provider('a'), provider('b'), provider('hidden'), provider('keyless', null), provider('unread')],
    watched: ['a', 'b', 'keyless', 'unread'],
    watchedModels: { a: ['small'] },
    entries: {
      a: entry([limit(62.4), limit(10, 'small'), limit(20, 'large')]),
      b: entry([], 'unreachable'),
      hidden: entry([limit(1)]),
      keyless: entry([limit(1)]),
    },
  })
  const { groups } = buildTrayUsage('remaining')
  expect(groups.map((group) => group.provider)).toEqual(['A', 'B'])
  // Remaining is 100 − 62.4 = 37.6, shown as 38%, and 100 − 10 = 90%.
  expect(groups[0]!.rows.map(({ label, value }) => `${label}: ${value}`)).toEqual([
    expect.stringMatching(/5 hours.*: 38%/),
    expect.stringMatching(/small: 90%/),
  ])
  // "a" has figures and no failure, so nothing needs saying. "b" has failed, and its note names
  // it.
  expect(groups.map(({ status }) => status)).toEqual([null, expect.stringContaining('B')])
  expect(buildTrayUsage('usage').groups[0]!.rows[0]!.value).toMatch(/62%/)
})
