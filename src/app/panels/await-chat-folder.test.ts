/*
 * Follows a wait to both of its ends: the folder becomes known and the panel opens there, or the
 * session is left and the awaited focus is given up.
 */
import { expect, test, vi } from 'vitest'
import { setCurrentSession } from '../../sessions/current-session'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { askForFocus, isFocusAwaited } from '../../shell/awaited-focus'
import { awaitChatFolder } from './await-chat-folder'

const open = vi.fn()
/**
 * Clears earlier calls first, so each press is judged by itself.
 */
const pressKey = () => {
  open.mockClear()
  const isAwaited = awaitChatFolder('git', open)
  if (isAwaited) askForFocus('git')
  return isAwaited
}

test('a panel waits for the folder of the session on screen, and for no session that was left', async () => {
  vi.stubGlobal('window', new EventTarget())
  useDirectoryStore.getState().setDirectory('/last')
  setCurrentSession('linked')
  expect(pressKey()).toBe(true)
  setCurrentSession('linked', '/found')
  await vi.waitFor(() => expect(open.mock.calls).toEqual([['/found']]))

  setCurrentSession('gone')
  expect(pressKey()).toBe(true)
  useSessionUiStore.setState({ currentSessionId: null })
  await vi.waitFor(() => expect(isFocusAwaited('git')).toBe(false))
  // The calls are read before the second press clears them; with no session, that press has
  // nothing to wait for.
  expect([open.mock.calls, pressKey()]).toEqual([[], false])
})
