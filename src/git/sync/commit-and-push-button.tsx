import type { GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { IconButton } from '../../ui/icon-button'
import { placeOf } from '../network/transfer-texts'
import { isUnderWay, useTransfersStore } from '../network/transfers-store'
import { pushBranch } from './run-sync'
import { useSyncPlan } from './use-sync-plan'

type CommitAndPushButtonProps = {
  directory: string
  status: GitStatus
  disabled: boolean
  /** Answers the new commit, or null when it was not made. */
  commit: () => Promise<string | null>
}

/** Only where it is clear to which branch the commit goes. */
export function CommitAndPushButton({ directory, status, disabled, commit }: CommitAndPushButtonProps) {
  const { t } = useI18n()
  const plan = useSyncPlan(directory, status)
  const isBusy = useTransfersStore((state) => isUnderWay(state.transfers.get(normalizePath(directory))))
  const targets = plan?.targets
  if (!targets || plan.problem) return null
  const act = async () => {
    const made = await commit()
    if (made) await pushBranch(directory, targets.to, made, status)
  }
  const label = t('gitView.commit.commitAndPush', { to: placeOf(targets.to) })
  return <IconButton icon="arrow-up" variant="outline" label={label} disabled={disabled || isBusy} onClick={() => void act()} />
}
