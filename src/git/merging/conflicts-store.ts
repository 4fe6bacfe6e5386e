import { create } from 'zustand'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'

type Conflicts = {
  directory: string | null
  /** Git has just stopped on them: nothing is resolved yet. */
  isNew: boolean
}

/** The folder whose conflicts the user is asked about. The banner of that folder shows the dialog. */
export const useConflictsStore = create<Conflicts>(() => ({ directory: null, isNew: false }))

export function openConflicts(directory: string, { isNew = false } = {}): void {
  useConflictsStore.setState({ directory: normalizePath(directory), isNew })
}

export function closeConflicts(): void {
  useConflictsStore.setState({ directory: null })
}

registerRuntimeReset('caches', closeConflicts)
