import { useI18n } from '../../i18n/i18n-provider'
import { normalizePath } from '../../lib/paths'
import { Button } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { Icon } from '../../ui/icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/popups/tooltip'
import { useGitStore } from '../state/git-store'

type UpstreamChipProps = {
  directory: string
  onUpdate: () => void
  /** In a row of its own, where the toolbar has no room for it. */
  isAlone?: boolean
}

/** How far a fork has come from its original. */
export function UpstreamChip({ directory, onUpdate, isAlone = false }: UpstreamChipProps) {
  const { t } = useI18n()
  const comparison = useGitStore((state) => state.directories.get(normalizePath(directory))?.status?.upstreamComparison)
  if (!comparison || (isAlone && comparison.behind === 0)) return null
  const { remote, branch, ahead, behind } = comparison
  const target = `${remote}/${branch}`
  const distance = [behind > 0 && `↓${behind}`, ahead > 0 && `↑${ahead}`].filter(Boolean).join(' ')
  const description =
    behind > 0 ? t('gitView.header.upstreamBehind', { target, behind, ahead }) : t('gitView.header.upstreamSynced', { target, ahead })
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        {/* Where there is little room, only news count, and the branch itself needs the last of it. */}
        <Button
          size="sm"
          variant="ghost"
          aria-description={description}
          className={mergeClassNames(
            'min-w-0 gap-1 px-2',
            isAlone ? 'self-start @md:hidden' : '@max-md:hidden',
            behind === 0 && '@max-xl:hidden',
          )}
          onClick={onUpdate}
        >
          <Icon name="git-repository" />
          <span className={isAlone ? 'truncate' : '@max-xl:sr-only'}>{target}</span>
          <span className={mergeClassNames('tabular-nums', behind > 0 && 'text-warning')}>
            {distance || t('gitView.header.upstreamSame')}
          </span>
        </Button>
      </TooltipTrigger>
      <TooltipContent side="bottom" className="max-w-72">
        {description}
      </TooltipContent>
    </Tooltip>
  )
}
