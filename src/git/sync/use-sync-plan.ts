import { create } from 'zustand'
import type { GitStatus } from '../../contract/git'
import { normalizePath } from '../../lib/paths'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { useTransfersStore } from '../network/transfers-store'
import { findTracked, planSync, type SyncPlan, type SyncTargets } from './sync-plan'

/** What was chosen for a branch, until the window closes. */
const useChosenTargets = create<{ targets: Readonly<Record<string, SyncTargets>> }>(() => ({ targets: {} }))
registerRuntimeReset('caches', () => useChosenTargets.setState({ targets: {} }))

/** Asks for them. */
export const loadTargetsDialog = () => import('./sync-targets-dialog').then((module) => module.SyncTargetsDialog)

const keyOf = (directory: string, branch: string) => `${normalizePath(directory)}\n${branch}`

/** A branch for which only the place to push was chosen still gets its news from the one that it follows. */
export function rememberTargets(directory: string, { current, tracking }: GitStatus, { from, to }: SyncTargets): void {
  const tracked = findTracked(tracking, useTransfersStore.getState().remotes.get(normalizePath(directory)) ?? [])
  const targets = { from: from ?? tracked ?? undefined, to }
  useChosenTargets.setState((state) => ({ targets: { ...state.targets, [keyOf(directory, current)]: targets } }))
}

/** Null until the remotes are known. */
export function useSyncPlan(directory: string, status: GitStatus): SyncPlan | null {
  const remotes = useTransfersStore((state) => state.remotes.get(normalizePath(directory)))
  const chosen = useChosenTargets((state) => state.targets[keyOf(directory, status.current)])
  return remotes ? planSync(status, remotes, status.tracking ? chosen : undefined) : null
}
