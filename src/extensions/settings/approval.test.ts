/*
 * Checks that offerApproval leaves the request empty while the settings dialog is closed, and
 * stores the very same guest once it is open. The order matters, as both calls share the stores.
 */
import { expect, test } from 'vitest'
import type { Guest } from '../../contract/extensions'
import { useUIStore } from '../../shell/ui-store'
import { offerApproval, useApprovalRequest } from './approval'

test('the question for rights comes up only where the extension was installed', () => {
  const guest = { id: 'tour', name: 'Tour' } as Guest
  offerApproval(guest)
  expect(useApprovalRequest.getState().guest).toBeNull()
  useUIStore.setState({ isSettingsDialogOpen: true })
  offerApproval(guest)
  expect(useApprovalRequest.getState().guest).toBe(guest)
})
