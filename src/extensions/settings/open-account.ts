/*
 * Builds the id of a guest's settings card and asks the shared UI store to jump to it.
 */
import { useUIStore } from '../../shell/ui-store'

export function accountCardOf(guestId: string): string {
  return `integrations.extensions.${guestId}`
}

export function openAccountOf(guestId: string): void {
  useUIStore.getState().requestSettingsJump('integrations', accountCardOf(guestId))
}
