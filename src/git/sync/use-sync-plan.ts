import type { GitStatus } from '../../contract/git'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useTransfersStore } from '../network/transfers-store'
import { planSync, type SyncPlan, type SyncTargets } from './sync-plan'

/** What was chosen for a branch that follows another one, until the window closes. */
const chosenTargets = new Map<string, SyncTargets>()
registerRuntimeReset('git', () => chosenTargets.clear())

const keyOf = (directory: string, branch: string) => `${normalizePath(directory)}\n${branch}`

export function rememberTargets(directory: string, branch: string, targets: SyncTargets): void {
  chosenTargets.set(keyOf(directory, branch), targets)
}

/** Null until the remotes are known. */
export function useSyncPlan(directory: string, status: GitStatus): SyncPlan | null {
  const remotes = useTransfersStore((state) => state.remotes.get(normalizePath(directory)))
  const chosen = status.tracking ? chosenTargets.get(keyOf(directory, status.current)) : undefined
  return remotes ? planSync(status, remotes, chosen) : null
}
