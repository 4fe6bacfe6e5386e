import type { PullStatus } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { lookOfPull, pullLabel } from '../../shell/branch-pulls'
import { Icon } from '../../ui/icons/icon'

/** "#12 Ready to merge" */
export function describePull(pull: PullStatus, t: Translate): string {
  return `${pullLabel(pull)} ${t(lookOfPull(pull).labelKey)}`
}

/** Stands before the name of a branch, and tells of its pull request. */
export function BranchIcon({ pull, className = 'size-3.5' }: { pull: PullStatus | null | undefined; className?: string }) {
  const { t } = useI18n()
  if (!pull) return <Icon name="git-branch" className={className} />
  const { icon, color } = lookOfPull(pull)
  return <Icon name={icon} aria-label={describePull(pull, t)} className={`${className} ${color}`} />
}
