import { create } from 'zustand'
import type { Guest } from '../../contract/extensions'
import { translateNow } from '../../i18n/translate-now'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import { findGuest } from '../state/guests-store'

/** The extension whose rights the user is asked for, as it was when the question came up. */
export const useApprovalRequest = create<{ guest: Guest | null }>()(() => ({ guest: null }))

registerRuntimeReset('caches', () => askForApproval(null))

export function askForApproval(guest: Guest | null): void {
  useApprovalRequest.setState({ guest })
}

/** After an installation, which may take a while. Whoever has gone back to work by then is told of it, and loses no key to a dialog. */
export function offerApproval(guest: Guest): void {
  const { isSettingsDialogOpen, isIntegrationsCatalogOpen } = useUIStore.getState()
  if (isSettingsDialogOpen || isIntegrationsCatalogOpen) return askForApproval(guest)
  toast.info(guest.name, {
    id: `extension-approval-${guest.id}`,
    description: translateNow('settings.extensions.status.needsApproval'),
    duration: Infinity,
    action: { label: translateNow('settings.extensions.review'), onClick: () => askForApproval(findGuest(guest.id) ?? null) },
  })
}
