/*
 * Checks that `toggleSessionPin` changes the store at once but sends the changes of one session
 * one after another. The server's answers are held back and given by hand.
 */
import { expect, test, vi } from 'vitest'
import { setSessionPinOnServer } from '../sessions/lists/pinned-sessions'
import { isSessionPinned, usePinnedSessionsStore } from '../sessions/lists/pinned-sessions-store'
import { toggleSessionPin } from './toggle-session-pin'

// The runtime key is part of the pin key and is compared again before sending, so it is fixed
// here. The rest of the module stays real.
vi.mock('../runtime/endpoint', async (original) => ({ ...(await original()), getRuntimeKey: () => 'test' }))
vi.mock('../sessions/lists/pinned-sessions', () => ({ setSessionPinOnServer: vi.fn<typeof setSessionPinOnServer>() }))

test('quick toggles show at once and reach the server in turn; one that is refused fails alone', async () => {
  // Each request to the server adds its resolver here, in the order of the calls.
  const answers: ((isTaken: boolean) => void)[] = []
  const server = vi.mocked(setSessionPinOnServer).mockImplementation(() => new Promise((answer) => answers.push(answer)))
  const isPinned = () => isSessionPinned(usePinnedSessionsStore.getState().ids, '/a', 'one')
  const toggle = () => toggleSessionPin({ directory: '/a', sessionId: 'one' })

  const pin = toggle()
  expect(isPinned()).toBe(true)
  const unpin = toggle()
  expect(isPinned()).toBe(false)
  // Both toggles have begun, but the second request waits for the answer to the first.
  await vi.waitFor(() => expect(server.mock.calls).toEqual([['one', '/a', true]]))

  answers[0]!(false)
  await expect(pin).rejects.toThrow('did not take')
  // The refused pin leaves the pending mark alone, because the unpinning behind it still needs it.
  expect(usePinnedSessionsStore.getState().pending.size).toBe(1)
  await vi.waitFor(() => expect(server).toHaveBeenLastCalledWith('one', '/a', false))
  answers[1]!(true)
  await unpin
  expect(usePinnedSessionsStore.getState().pending.size).toBe(0)
})
