import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** The folder whose conflicts the user is asked about. The banner of that folder shows the dialog. */
export const useConflictsStore = create<{ directory: string | null }>(() => ({ directory: null }))

export function openConflicts(directory: string): void {
  useConflictsStore.setState({ directory: normalizePath(directory) })
}

export function closeConflicts(): void {
  useConflictsStore.setState({ directory: null })
}

registerRuntimeReset('git', closeConflicts)
