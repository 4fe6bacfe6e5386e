import type { Transfer, TransferErrorCode, TransferTarget } from '../../contract/git-network'
import { translateNow } from '../../i18n/translate-now'

export function placeOf({ remote, branch }: { remote: string; branch?: string }): string {
  return branch ? `${remote}/${branch}` : remote
}

/** The remote branches that it is about. */
function placesOf(target: TransferTarget): { from: string; to: string; branch: string } {
  return {
    from: 'from' in target ? placeOf(target.from) : '',
    to: 'to' in target ? placeOf(target.to) : '',
    branch: 'branch' in target ? target.branch : '',
  }
}

export function describeRunning(target: TransferTarget): string {
  return translateNow(`gitView.transfer.running.${target.operation}`, placesOf(target))
}

export function describeFailure(target: TransferTarget, completedSteps: readonly string[] = []): string {
  // A sync that has merged has only its push left to fail.
  const operation = target.operation === 'sync' && completedSteps.includes('pull') ? 'push' : target.operation
  return translateNow(`gitView.transfer.failed.${operation}`, placesOf(target))
}

/** The others come with the words of git. */
export const ownReasons = [
  'UNCOMMITTED_CHANGES',
  'REJECTED',
  'REWRITTEN',
  'BUILT_UPON',
  'REPLACED',
  'BRANCH_GONE',
] as const satisfies TransferErrorCode[]

export function describeReason({ target, error }: Pick<Transfer, 'target' | 'error'>): string | undefined {
  const own = ownReasons.find((code) => code === error?.code)
  if (!own) return error?.message
  const { from, to, branch } = placesOf(target)
  // Only what was to be pulled can be gone. The others tell of the place that the branch is sent to, if it is sent.
  return translateNow(`gitView.transfer.reason.${own}`, { from: own === 'BRANCH_GONE' ? from : to || from, to, branch })
}

export function describeSuccess({ target, completedSteps }: Transfer): string {
  const places = placesOf(target)
  if (target.operation === 'fetch') return translateNow('gitView.toast.fetchedFromRemote', places)
  if (target.operation === 'delete') return translateNow('gitView.toast.deletedOnRemote', places)
  if (target.operation === 'hydrate') return translateNow('gitView.toast.hydrated')
  if (target.operation === 'push' && target.configureUpstream) return translateNow('gitView.publish.succeeded', places)
  const [hasPulled, hasPushed] = [completedSteps.includes('pull'), completedSteps.includes('push')]
  if (hasPulled && hasPushed) return translateNow('gitView.toast.syncedChanges', places)
  if (hasPulled) return translateNow('gitView.toast.pulledFromRemote', places)
  return translateNow(hasPushed ? 'gitView.toast.pushedToUpstream' : 'gitView.toast.alreadyUpToDate', places)
}
