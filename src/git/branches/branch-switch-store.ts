import { create } from 'zustand'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { branchLabel } from './branch-name'

export type BranchSwitch = {
  /** Shows as the current branch while git is still at it. */
  target: string
  /** The target is the hash of a commit. */
  isCommit?: boolean
  /** Changes are in the way: the user is asked what to do with them. */
  isBlocked: boolean
  /** The paths of files in the way. Empty when git didn't name them all. */
  inTheWay?: readonly string[]
}

export function nameTarget({ target, isCommit }: Pick<BranchSwitch, 'target' | 'isCommit'>): string {
  return isCommit ? target.slice(0, 8) : branchLabel(target)
}

/** By folder. */
export const useBranchSwitchStore = create<{ switches: ReadonlyMap<string, BranchSwitch> }>(() => ({ switches: new Map() }))

export function changeBranchSwitch(directory: string, next: BranchSwitch | null): void {
  useBranchSwitchStore.setState(({ switches }) => {
    const others = new Map(switches)
    if (next) others.set(directory, next)
    else others.delete(directory)
    return { switches: others }
  })
}

registerRuntimeReset('caches', () => useBranchSwitchStore.setState({ switches: new Map() }))
