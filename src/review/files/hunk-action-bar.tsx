import type { HunkAction } from '../../contract/git-hunks'
import type { TranslationKey } from '../../i18n/translate'
import { useI18n } from '../../i18n/i18n-provider'
import type { IconName } from '../../ui/icons/icon-sprite'
import { findFirstHalf } from '../../ui/double-click'
import { IconButton } from '../../ui/icon-button'
import { Spinner } from '../../ui/spinner'
import { pressBesideText } from './remember-focus'

type HunkActionBarProps = {
  index: number
  isStaged: boolean
  /** What is being done with it. */
  busy: HunkAction | undefined
  onAction: (index: number, action: HunkAction) => void
}

export const hunkActionLooks: Record<HunkAction, { icon: IconName; label: TranslationKey; className: string }> = {
  stage: { icon: 'add', label: 'diffView.hunk.stageTitle', className: 'text-success hover:text-success' },
  unstage: { icon: 'subtract', label: 'diffView.hunk.unstageTitle', className: '' },
  revert: { icon: 'arrow-go-back', label: 'diffView.hunk.discardTitle', className: 'text-error hover:text-error' },
}

export function listHunkActions(isStaged: boolean): HunkAction[] {
  return isStaged ? ['unstage'] : ['revert', 'stage']
}

/** What can be done with one part of a file's change. */
export function HunkActionBar({ index, isStaged, busy, onAction }: HunkActionBarProps) {
  const { t } = useI18n()
  return (
    <span
      data-hunk-actions={index}
      aria-busy={busy !== undefined}
      className="flex select-none rounded-md border bg-elevated"
      onMouseDown={pressBesideText}
    >
      {listHunkActions(isStaged).map((action) => {
        const { icon, label, className } = hunkActionLooks[action]
        if (busy === action) return <Spinner key={action} className="m-0.75 size-3.5" />
        return (
          <IconButton
            key={action}
            icon={icon}
            label={t(label, { index: index + 1 })}
            title={t(label, { index: index + 1 })}
            // A tooltip of ours would cost more than all else here, and these buttons come while somebody scrolls.
            hasTooltip={false}
            className={`size-5 ${className}`}
            iconClassName="size-3.5"
            aria-disabled={busy !== undefined || undefined}
            // After the first press of a double click the next part of the file may have moved under the pointer.
            onClick={(event) => !busy && !findFirstHalf(event) && onAction(index, action)}
          />
        )
      })}
    </span>
  )
}
