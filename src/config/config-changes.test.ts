/*
 * Checks that a configuration notice gets past a listener that throws and one that rejects, with
 * its scopes reduced.
 */
import { expect, test, vi } from 'vitest'
import { noticeConcernsScope, publishConfigChange, subscribeConfigChange } from './config-changes'

test('a notice reaches everybody once, also behind a listener that fails', async () => {
  const log = vi.spyOn(console, 'error').mockImplementation(() => {})
  const heard = vi.fn()
  const stops = [
    subscribeConfigChange(() => {
      throw new Error('broken')
    }),
    subscribeConfigChange(() => Promise.reject(new Error('broken later'))),
    subscribeConfigChange(heard),
  ]
  // 'all' swallows the other scopes, and the empty list after it sends no notice.
  publishConfigChange(['commands', 'all', 'commands'], { source: 'me' })
  publishConfigChange([])
  expect(heard).toHaveBeenCalledExactlyOnceWith({ scopes: ['all'], source: 'me', timestamp: expect.any(Number) })
  expect(noticeConcernsScope(heard.mock.calls[0]![0], 'agents')).toBe(true)
  // The rejection is logged only after publishing has returned, hence the wait for the second
  // entry.
  await vi.waitFor(() => expect(log).toHaveBeenCalledTimes(2))
  for (const stop of stops) stop()
  publishConfigChange('commands')
  expect(heard).toHaveBeenCalledOnce()
})
