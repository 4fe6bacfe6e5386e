import { create } from 'zustand'
import type { GitStatus } from '../../contract/git'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useTransfersStore } from '../network/transfers-store'
import { planSync, type SyncPlan, type SyncTargets } from './sync-plan'

/** What was chosen for a branch that follows another one, until the window closes. */
const useChosenTargets = create<{ targets: Readonly<Record<string, SyncTargets>> }>(() => ({ targets: {} }))
registerRuntimeReset('git', () => useChosenTargets.setState({ targets: {} }))

const keyOf = (directory: string, branch: string) => `${normalizePath(directory)}\n${branch}`

export function rememberTargets(directory: string, branch: string, targets: SyncTargets): void {
  useChosenTargets.setState((state) => ({ targets: { ...state.targets, [keyOf(directory, branch)]: targets } }))
}

/** Null until the remotes are known. */
export function useSyncPlan(directory: string, status: GitStatus): SyncPlan | null {
  const remotes = useTransfersStore((state) => state.remotes.get(normalizePath(directory)))
  const chosen = useChosenTargets((state) => state.targets[keyOf(directory, status.current)])
  return remotes ? planSync(status, remotes, status.tracking ? chosen : undefined) : null
}
