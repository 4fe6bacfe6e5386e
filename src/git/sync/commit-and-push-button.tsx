/*
 * Commits and then pushes that very commit with one click. Where it goes is settled before the
 * commit is made, so a user who dismisses the question is left without a new commit. Nothing is
 * rendered while there is no plan or the plan has a problem.
 */
import type { GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { IconButton } from '../../ui/icon-button'
import { placeOf } from '../network/transfer-texts'
import { isUnderWay, useTransfersStore } from '../network/transfers-store'
import { askForTargets } from './ask-for-targets'
import { pushBranch } from './run-sync'
import { useSyncPlan } from './use-sync-plan'

type CommitAndPushButtonProps = {
  directory: string
  status: GitStatus
  disabled: boolean
  /** Answers the new commit, or null when it was not made. */
  commit: () => Promise<string | null>
}

/** Asks first where the commit goes, when that can't be told from the branch. */
export function CommitAndPushButton({ directory, status, disabled, commit }: CommitAndPushButtonProps) {
  const { t } = useI18n()
  const plan = useSyncPlan(directory, status)
  const isBusy = useTransfersStore((state) => isUnderWay(state.transfers.get(normalizePath(directory))))
  if (!plan || plan.problem) return null
  const to = plan.targets?.to
  const act = async () => {
    const place = to ?? (await askForTargets(directory, { action: 'push' }))?.to
    const made = place && (await commit())
    // `status` is from before the commit: it gives the push its branch name, while `made` gives
    // the commit. When no commit was made, nothing is pushed.
    if (made) await pushBranch(directory, place, made, status)
  }
  return (
    <IconButton
      icon="arrow-up"
      variant="outline"
      label={to ? t('gitView.commit.commitAndPush', { to: placeOf(to) }) : t('gitView.commit.commitAndPushAsks')}
      disabled={disabled || isBusy}
      onClick={() => void act()}
    />
  )
}
