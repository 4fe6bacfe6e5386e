/*
 * Follows one log through three endpoint changes and a direct call, to see which resets run and in
 * what order. The registry belongs to the module and nothing takes a reset out again, so what is
 * registered here serves all four.
 */
import { expect, test, vi } from 'vitest'
import { setRuntimeEndpoint } from './endpoint'
import { installRuntimeSwitchReset, registerRuntimeReset, resetStoresForRuntimeSwitch } from './switch-reset'

test('stores are reset once a move, in their places, whatever the order in which they came and whoever fails', async () => {
  vi.stubGlobal('fetch', async () => Response.json({}))
  vi.spyOn(console, 'error').mockImplementation(() => {})
  const log: string[] = []
  registerRuntimeReset('afterwards', () => log.push('afterwards'))
  registerRuntimeReset('restore', ({ runtimeKey }) => log.push(`restore ${runtimeKey}`))
  registerRuntimeReset('caches', () => {
    throw new Error('broken store')
  })
  registerRuntimeReset('client', () => log.push('client'))
  registerRuntimeReset('first', () => log.push('first'))
  registerRuntimeReset('put-aside', ({ previousRuntimeKey }) => log.push(`put aside ${previousRuntimeKey}`))

  const stop = installRuntimeSwitchReset()
  setRuntimeEndpoint({ apiBaseUrl: 'https://one.test', runtimeKey: 'host:one' })
  // "caches" threw and left no entry, yet "restore" ran after it; "afterwards" still waits in its
  // microtask.
  expect(log).toEqual(['put aside ', 'first', 'client', 'restore host:one'])
  await Promise.resolve()
  expect(log.splice(0).at(-1)).toBe('afterwards')

  setRuntimeEndpoint({ apiBaseUrl: 'https://one.test', runtimeKey: 'host:one', clientToken: 'renewed' })
  // Only the token differs, which counts as the same endpoint.
  expect(log).toEqual([])
  setRuntimeEndpoint({ apiBaseUrl: 'https://two.test', runtimeKey: 'host:two' })
  expect(log).toEqual(['put aside host:one', 'first', 'client', 'restore host:two'])
  stop()
  // Lets the last move's "afterwards" arrive before the log is emptied.
  await Promise.resolve()
  log.length = 0

  const notice = { runtimeKey: 'a', previousRuntimeKey: 'a', apiBaseUrl: '', previousApiBaseUrl: '' }
  resetStoresForRuntimeSwitch(notice)
  // Called directly, equal keys don't hold it back; the four are the synchronous entries.
  expect(log).toHaveLength(4)
})
