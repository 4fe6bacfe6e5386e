import { useState } from 'react'
import type { GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { IconButton } from '../../ui/icon-button'
import { LateDialog } from '../../ui/late-view'
import { placeOf } from '../network/transfer-texts'
import { isUnderWay, useTransfersStore } from '../network/transfers-store'
import { pushBranch } from './run-sync'
import type { Place } from './sync-plan'
import { loadTargetsDialog, rememberTargets, useSyncPlan } from './use-sync-plan'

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
  const remotes = useTransfersStore((state) => state.remotes.get(normalizePath(directory))) ?? []
  const isBusy = useTransfersStore((state) => isUnderWay(state.transfers.get(normalizePath(directory))))
  const [isAsking, setAsking] = useState(false)
  if (!plan || plan.problem) return null
  const to = plan.targets?.to
  const act = async (place: Place) => {
    const made = await commit()
    if (made) await pushBranch(directory, place, made, status)
  }
  const label = to ? t('gitView.commit.commitAndPush', { to: placeOf(to) }) : t('gitView.commit.commitAndPushAsks')
  return (
    <>
      <IconButton
        icon="arrow-up"
        variant="outline"
        label={label}
        disabled={disabled || isBusy}
        onClick={() => (to ? void act(to) : setAsking(true))}
      />
      {isAsking && (
        <LateDialog
          load={loadTargetsDialog}
          props={{
            directory,
            action: 'push',
            status,
            remotes,
            onChoose: (chosen) => {
              rememberTargets(directory, status, chosen)
              void act(chosen.to)
            },
            onClose: () => setAsking(false),
          }}
          onFailure={() => setAsking(false)}
        />
      )}
    </>
  )
}
