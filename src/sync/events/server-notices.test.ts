/*
 * Sends one restart notice through the toast and the outside delivery, then feeds session statuses
 * to see when the toast is dismissed.
 */
import { expect, test, vi } from 'vitest'
import { tellFollowers } from './event-followers'
import { handleServerNotice, registerNoticeDelivery } from './server-notices'

/**
 * Hoisted, because the mock factory below runs before ordinary top-level constants are set.
 */
const toast = vi.hoisted(() => ({ info: vi.fn(), dismiss: vi.fn() }))
vi.mock('../../ui/toast', () => ({ toast }))

test('the notice of a restart has words outside the page, too, and goes when its session works again', async () => {
  const deliver = vi.fn(async () => {})
  registerNoticeDelivery(deliver)
  await handleServerNotice({ kind: 'opencode-restart-interrupted', sessionId: 'stopped' }, '/project')
  const [title, { id, description }] = toast.info.mock.calls[0]!
  expect(title).toMatch(/restarted/)
  expect(deliver.mock.calls).toMatchObject([[{ title, body: description, requireHidden: true }]])

  // Dismissals add up over the rounds: idle and a foreign session leave none, and only the named
  // session at work brings one.
  for (const [sessionID, type, dismissed] of [
    ['stopped', 'idle', []],
    ['other', 'busy', []],
    ['stopped', 'busy', [[id]]],
  ] as const) {
    tellFollowers({ type: 'session.status', properties: { sessionID, status: { type } } }, '/project')
    expect(toast.dismiss.mock.calls).toEqual(dismissed)
  }
})
