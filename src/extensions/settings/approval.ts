import { create } from 'zustand'
import type { Guest } from '../../contract/extensions'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** The extension whose rights the user is asked for, as it was when the question came up. */
export const useApprovalRequest = create<{ guest: Guest | null }>()(() => ({ guest: null }))

registerRuntimeReset('guests', () => askForApproval(null))

export function askForApproval(guest: Guest | null): void {
  useApprovalRequest.setState({ guest })
}
