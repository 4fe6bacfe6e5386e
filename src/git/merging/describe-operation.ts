import type { GitStatus } from '../../contract/git'
import { translateNow } from '../../i18n/translate-now'

/** What is brought together in a merge or rebase that isn't finished. */
export function describeOperation({ current, mergeInProgress, rebaseInProgress }: GitStatus): string {
  if (mergeInProgress) return translateNow('gitView.operation.mergeInProgressWithHead', { head: mergeInProgress.head, branch: current })
  const { headName, onto } = rebaseInProgress ?? {}
  return headName && onto ? translateNow('gitView.operation.rebasingOnto', { headName, onto }) : ''
}
