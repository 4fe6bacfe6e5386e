/*
 * Runs feedTray against a stubbed desktop bridge, with the server name, the usage figures and the
 * sending of answers mocked. Models meant for the shell land in `sent`, and `reply` plays a choice
 * made in the menu. The clock is faked, so a test has to move it past the feed's pause of 400 ms
 * before it can see a menu.
 */
import { beforeEach, expect, it, vi } from 'vitest'
import type { PermissionRequest } from '../../runtime/opencode/records'
import { respondToPermission } from '../../sessions/sending/answer-requests'
import { usePendingRequestsStore } from '../../sync/requests/pending-requests-store'
import { feedTray } from './tray-feed'
import type { TrayModel } from './tray-model'

vi.mock('../../sessions/sending/answer-requests', () => ({ respondToPermission: vi.fn(async () => {}) }))
vi.mock('../../runtime/hosts/server-name', () => ({ readServerName: async () => 'Home' }))
vi.mock('./tray-usage', () => ({ followTrayUsage: () => ({ read: () => ({ mode: 'usage', groups: [] }), stop() {} }) }))

const sent: TrayModel[] = []
let reply: (event: { payload: unknown }) => void

beforeEach(() => {
  vi.useFakeTimers()
  sent.length = 0
  vi.stubGlobal('window', new EventTarget())
  vi.stubGlobal('__MORVALEN_DESKTOP__', {
    invoke: async (_command: string, model: TrayModel) => void sent.push(model),
    async listen(_event: string, handler: typeof reply) {
      reply = handler
    },
  })
  // Has no `save`, so the second test can count on "always" not being offered for it.
  const request = { id: 'p', action: 'shell', resources: ['ls'] } as unknown as PermissionRequest
  usePendingRequestsStore.setState({ bySession: new Map([['s', { directory: '/work', permissions: [request], forms: [], pages: [] }]]) })
  return () => void vi.useRealTimers()
})

it('fills the menu again for the window that is used, after another one has emptied it', async () => {
  const stop = feedTray()
  await vi.advanceTimersByTimeAsync(1_000)
  expect(sent.at(-1)).toMatchObject({ instanceName: 'Home', approvals: [{ id: 'p' }] })
  const count = sent.length
  window.dispatchEvent(new Event('focus'))
  await vi.advanceTimersByTimeAsync(1_000)
  // The model has not changed, yet it must go out once more: the feed forgets what it sent when
  // its turn is announced again.
  expect(sent.slice(count)).toEqual([sent[count - 1]])
  stop()
  // No time passes after stop, so the empty menu may not wait for the timer.
  expect(sent.at(-1)).toMatchObject({ approvals: [], sessions: [] })
})

it('carries out only what this window has offered', async () => {
  const stop = feedTray()
  await vi.advanceTimersByTimeAsync(1_000)
  // The first names an approval that was not listed, the second a reply that was not offered. Only
  // the third may get through.
  const answers = [
    { id: 'other', response: 'once' },
    { id: 'p', response: 'always' },
    { id: 'p', response: 'once' },
  ]
  for (const answer of answers) reply({ payload: { type: 'respond-permission', sessionId: 's', ...answer } })
  expect(vi.mocked(respondToPermission).mock.calls).toEqual([['s', 'p', 'once']])
  stop()
})
