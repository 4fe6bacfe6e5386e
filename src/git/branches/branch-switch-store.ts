import { create } from 'zustand'
import { registerRuntimeReset } from '../../runtime/switch-reset'

type Switch = {
  /** Shows as the current branch while git is still at it. */
  target: string
  /** Changes are in the way: the user is asked what to do with them. */
  isBlocked: boolean
}

/** By folder. */
export const useBranchSwitchStore = create<{ switches: ReadonlyMap<string, Switch> }>(() => ({ switches: new Map() }))

export function changeBranchSwitch(directory: string, next: Switch | null): void {
  useBranchSwitchStore.setState(({ switches }) => {
    const others = new Map(switches)
    if (next) others.set(directory, next)
    else others.delete(directory)
    return { switches: others }
  })
}

registerRuntimeReset('git', () => useBranchSwitchStore.setState({ switches: new Map() }))
