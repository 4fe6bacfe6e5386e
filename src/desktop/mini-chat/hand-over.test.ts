/*
 * Covers a hand-over that fails before the main window is involved: the text must still be in the
 * composer afterwards.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { writeHostGlobal } from '../../runtime/host-globals'
import { createTestBrowser } from '../../shell/test-browser'

afterEach(() => {
  writeHostGlobal('__MORVALEN_DESKTOP__', undefined)
  vi.unstubAllGlobals()
})

test('a small window stays open with its words where the browser can hand nothing over', async () => {
  createTestBrowser().openWindow()
  const invoke = vi.fn(async () => ({ focused: true }))
  writeHostGlobal('__MORVALEN_DESKTOP__', { invoke })
  // Imported only now, so that whatever these modules read while loading finds the window and the
  // bridge in place.
  const { changeComposerText, getComposerText } = await import('../../chat/composer/content/composer-texts')
  const { getRuntimeKey } = await import('../../runtime/endpoint')
  const { useSessionUiStore } = await import('../../sessions/session-ui-store')
  const { openInMainWindow } = await import('./hand-over')

  useSessionUiStore.setState({ currentSessionId: 'a', currentSessionDirectory: '/work' })
  const identity = { runtimeKey: getRuntimeKey(), directory: '/work', sessionId: 'a' }
  changeComposerText(identity, { text: 'Buy some eggs' })
  expect(await openInMainWindow()).toBe('failed')
  expect(getComposerText(identity).text).toBe('Buy some eggs')
  // The bridge would have answered with success. That it was never called shows that the hand-over
  // stopped at the text, before anything was focused or closed.
  expect(invoke).not.toHaveBeenCalled()
})
