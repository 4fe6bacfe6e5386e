/*
 * Runs the pager against an in-memory history whose request counter shows which calls reached the
 * loader and which were shared, refused or held back.
 */
import { expect, it } from 'vitest'
import { createHistoryPager } from './history-pager'

function createHistory(pages: number, failsAt = -1) {
  const history = {
    loaded: 0,
    requests: 0,
    hasFailed: false,
    getSnapshot: () => ({
      status: history.hasFailed ? ('error' as const) : ('ready' as const),
      complete: history.loaded === pages,
      cursor: `${history.loaded}`,
    }),
    async loadOlder() {
      history.requests += 1
      await Promise.resolve()
      // Requests count from 1, so the default of -1 never fails; a later request clears the error.
      history.hasFailed = history.requests === failsAt
      if (!history.hasFailed) history.loaded += 1
    },
  }
  return history
}

it('loads one page at a time, until what is wanted is there or nothing is left', async () => {
  const history = createHistory(5)
  const pager = createHistoryPager(history)
  pager.loadAhead()
  pager.loadAhead()
  expect(await pager.loadUntil(() => history.loaded === 3)).toBe(true)
  // Both loadAhead calls and the first round of loadUntil share request 1; requests 2 and 3
  // follow.
  expect(history.requests).toBe(3)
  expect(await pager.loadUntil(() => false)).toBe(false)
  // After page 5 the history is complete, so the next round gets false without a request.
  expect(history.requests).toBe(5)
})

it('rests after a failure, unless it is asked in so many words', async () => {
  const history = createHistory(5, 2)
  const pager = createHistoryPager(history)
  expect(await pager.loadUntil(() => false)).toBe(false)
  // The failure is less than restAfterFailure ago, so this sends nothing and the count stays 2.
  pager.loadAhead()
  expect([history.requests, pager.state.getState()]).toEqual([2, { isLoadingOlder: false, hasFailed: true }])
  // loadEarlier doesn't look at the time of the failure, so request 3 goes out at once.
  expect(await pager.loadEarlier()).toBe(true)
  expect(pager.state.getState().hasFailed).toBe(false)
})
