import type { TransferErrorCode } from '../../contract/git-network'
import { translateNow } from '../../i18n/translate-now'
import { ServerCallError } from '../../runtime/call-server'
import { toast } from '../../ui/toast'
import { placeOf } from '../network/transfer-texts'
import { pullBranch } from '../sync/run-sync'
import { mergeBranch } from './merging-api'
import { runOperation } from './run-operation'

/** The remote has what was rebased, amended or taken off, here or there. */
const formerCodes: readonly TransferErrorCode[] = ['REWRITTEN', 'BUILT_UPON', 'REPLACED']

/**
 * Brings in a branch of a remote while there are uncommitted changes. Git leaves them alone unless they are in the way; then the user is
 * asked. What was taken off on purpose doesn't come back by it. `goOn` comes after a merge without conflicts. Answers whether something
 * happened.
 */
export function mergeBesideChanges(
  directory: string,
  current: string,
  from: { remote: string; branch: string },
  goOn?: () => void,
): Promise<boolean> {
  const { remote, branch } = from
  const place = placeOf(from)
  const name = translateNow('gitView.operation.of.merge', { name: place })
  const tellSuccess = () => void toast.success(translateNow('gitView.branch.merged', { branch: place }))
  const begin = (stash?: string) => mergeBranch(directory, `remotes/${place}`, { stash, current, from: { remote, branch } })
  const tellFailure = (error: unknown) => {
    const isFormer = error instanceof ServerCallError && formerCodes.some((code) => code === error.code)
    // A pull stops at the same, and its notice has the ways out.
    if (isFormer) void pullBranch(directory, current, from)
    else toast.failure(translateNow('gitView.branch.updateFailed'), error)
  }
  return runOperation(directory, name, begin, undefined, tellFailure, goOn ?? tellSuccess)
}
