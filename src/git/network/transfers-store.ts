import { create } from 'zustand'
import { hasOperationEnded, type GitRemote, type Transfer, type TransferTarget } from '../../contract/git-network'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { keepIfSame } from '../../sync/same-content'

export type ShownTransfer = {
  target: TransferTarget
  /** Null until the server knows of it. */
  transfer: Transfer | null
  isCancelling?: boolean
  /** The server can't be reached. It goes on there. */
  isLost?: boolean
}

export function isUnderWay(shown: ShownTransfer | undefined): boolean {
  return shown !== undefined && !(shown.transfer && hasOperationEnded(shown.transfer))
}

type TransfersState = {
  /** What runs in a folder, or how the last one failed. By normalised path. */
  transfers: ReadonlyMap<string, ShownTransfer>
  remotes: ReadonlyMap<string, GitRemote[]>
}

export const useTransfersStore = create<TransfersState>()(() => ({ transfers: new Map(), remotes: new Map() }))

export function showTransfer(directory: string, shown: ShownTransfer | null): void {
  useTransfersStore.setState(({ transfers }) => {
    const next = new Map(transfers)
    if (shown) next.set(directory, keepIfSame(transfers.get(directory), shown))
    else next.delete(directory)
    return { transfers: next }
  })
}

export function showRemotes(directory: string, found: GitRemote[]): void {
  useTransfersStore.setState(({ remotes }) => ({ remotes: new Map(remotes).set(directory, keepIfSame(remotes.get(directory), found)) }))
}

registerRuntimeReset('caches', () => useTransfersStore.setState({ transfers: new Map(), remotes: new Map() }))
