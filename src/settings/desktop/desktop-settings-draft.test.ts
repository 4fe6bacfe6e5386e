/*
 * Checks when a password is lacking, and what is left in the store and told to the user if the
 * settings are saved but the restart fails.
 */
import { expect, it, vi } from 'vitest'
import { callServer } from '../../runtime/call-server'
import { toast } from '../../ui/toast'
import { lacksPassword, saveAndRestart, useDesktopSettingsDraftStore } from './desktop-settings-draft'

// The module's other exports stay real; callServer alone is replaced and resolves to undefined,
// which counts as a successful save.
vi.mock('../../runtime/call-server', async (original) => ({ ...(await original<object>()), callServer: vi.fn() }))
vi.mock('../../runtime/native-frame', () => ({ rememberNativeFrame: vi.fn() }))
vi.mock('./ask-before-restart', () => ({ askBeforeRestart: async () => true }))

const open = { desktopLanAccessEnabled: true }

// Each case gives a name, the saved settings, the draft and the expected answer. In the third, the
// empty draft password outweighs the saved one.
it.each([
  ['a choice that nobody can take back', { ...open, desktopLanAccessBlockedReason: 'enterprise-mode' }, {}, false],
  ['a network that is let in without one', { ...open, hasDesktopUiPassword: false }, {}, true],
  ['one that is removed', { ...open, hasDesktopUiPassword: true }, { desktopUiPassword: '' }, true],
  ['one that is new', { hasDesktopUiPassword: false }, { ...open, desktopUiPassword: 'open sesame' }, false],
] as const)('asks for a password where the network needs it: %s', (_case, saved, draft, expected) => {
  expect(lacksPassword({ saved, draft })).toBe(expected)
})

// Saving empties the draft before the restart is tried, so the message has to come as a toast.
it('says that the application did not restart, though nothing is left to save', async () => {
  const error = vi.spyOn(toast, 'error')
  useDesktopSettingsDraftStore.setState({ saved: {}, draft: { desktopLinuxNativeFrame: true } })
  await saveAndRestart()
  expect(vi.mocked(callServer).mock.calls[0]?.[2]).toMatchObject({ body: { desktopLinuxNativeFrame: true } })
  expect(useDesktopSettingsDraftStore.getState()).toMatchObject({ saved: { desktopLinuxNativeFrame: true }, draft: {}, isSaving: false })
  expect(error).toHaveBeenCalledWith(expect.stringMatching(/did not restart/))
})
