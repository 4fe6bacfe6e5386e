/*
 * Draws a toolbar button in one of two forms, with `disabled` and `onClick` passed on alike to
 * both.
 */
import { useI18n } from '../i18n/i18n-provider'
import { Button } from '../ui/button'
import { IconButton } from '../ui/icon-button'
import { Icon, type IconName } from '../ui/icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../ui/popups/tooltip'

type NamedToolButtonProps = { icon: IconName; name: string; label: string; hasRoom: boolean; disabled?: boolean; onClick(): void }

/** A button of the toolbar whose sign alone says too little. `hasRoom`: for its name beside it. */
export function NamedToolButton({ icon, name, label, hasRoom, ...props }: NamedToolButtonProps) {
  const { t } = useI18n()
  // `name` is dropped here, so `label` has to make sense without it.
  if (!hasRoom) return <IconButton icon={icon} label={label} {...props} />
  // An `aria-label` replaces the visible text for screen readers, so it must carry `name` as well
  // as `label`.
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button variant="ghost" size="sm" className="px-2" aria-label={t('common.labelled', { label: name, value: label })} {...props}>
          <Icon name={icon} />
          {name}
        </Button>
      </TooltipTrigger>
      <TooltipContent>{label}</TooltipContent>
    </Tooltip>
  )
}
