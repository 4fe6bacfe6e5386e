import { Button, type ButtonProps } from './button'
import { Icon, type IconName } from './icon'
import { Tooltip, TooltipContent, TooltipTrigger } from './tooltip'

type IconButtonProps = Omit<ButtonProps, 'children' | 'asChild'> & {
  icon: IconName
  /** What the button does: its name for assistive technology, and its tooltip. */
  label: string
  /** False where the same words stand beside it. */
  hasTooltip?: boolean
  tooltipSide?: 'top' | 'bottom' | 'left' | 'right'
  iconClassName?: string
}

/** A square button with only an icon. */
export function IconButton({ icon, label, hasTooltip = true, tooltipSide, iconClassName, ...props }: IconButtonProps) {
  const button = (
    <Button variant="ghost" size="icon" aria-label={label} {...props}>
      <Icon name={icon} className={iconClassName} />
    </Button>
  )
  if (!hasTooltip) return button
  return (
    <Tooltip>
      <TooltipTrigger asChild>{button}</TooltipTrigger>
      <TooltipContent side={tooltipSide}>{label}</TooltipContent>
    </Tooltip>
  )
}
