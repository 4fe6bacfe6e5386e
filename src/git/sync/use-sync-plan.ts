import { create } from 'zustand'
import type { GitStatus } from '../../contract/git'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useTransfersStore } from '../network/transfers-store'
import { isToBeFollowed, planSync, type SyncPlan, type SyncTargets } from './sync-plan'

/** What was chosen for a branch, until the window closes. */
const useChosenTargets = create<{ targets: Readonly<Record<string, SyncTargets>> }>(() => ({ targets: {} }))
registerRuntimeReset('caches', () => useChosenTargets.setState({ targets: {} }))

const keyOf = (directory: string, branch: string) => `${normalizePath(directory)}\n${branch}`

/** A branch for which only the place to push was chosen still gets its news from the one that it follows. */
export function rememberTargets(directory: string, status: GitStatus, { from, to }: SyncTargets): void {
  // Git itself remembers what the branch follows from now on.
  if (!from && isToBeFollowed(status)) return
  const remotes = useTransfersStore.getState().remotes.get(normalizePath(directory)) ?? []
  const targets = { from: from ?? planSync(status, remotes).targets?.from, to }
  useChosenTargets.setState((state) => ({ targets: { ...state.targets, [keyOf(directory, status.current)]: targets } }))
}

/** Null until the remotes are known. */
export function useSyncPlan(directory: string, status: GitStatus): SyncPlan | null {
  const remotes = useTransfersStore((state) => state.remotes.get(normalizePath(directory)))
  const chosen = useChosenTargets((state) => state.targets[keyOf(directory, status.current)])
  return remotes ? planSync(status, remotes, chosen) : null
}
