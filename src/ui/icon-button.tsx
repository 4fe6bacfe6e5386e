import type { ReactNode } from 'react'
import { Button, type ButtonProps } from './button'
import { Icon, type IconName } from './icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from './popups/tooltip'

type IconButtonProps = Omit<ButtonProps, 'children' | 'asChild'> & {
  icon: IconName
  /** What the button does: its name for assistive technology, and its tooltip. */
  label: string
  /** False where the same words stand beside it. */
  hasTooltip?: boolean
  /** Where the tooltip has more to say than the name. */
  tooltip?: ReactNode
  tooltipSide?: 'top' | 'bottom' | 'left' | 'right'
  iconClassName?: string
}

/** A square button with only an icon. */
export function IconButton({ icon, label, hasTooltip = true, tooltip = label, tooltipSide, iconClassName, ...props }: IconButtonProps) {
  const button = (
    <Button variant="ghost" size="icon" aria-label={label} {...props}>
      <Icon name={icon} className={iconClassName} />
    </Button>
  )
  if (!hasTooltip) return button
  return (
    <Tooltip>
      <TooltipTrigger asChild>{button}</TooltipTrigger>
      <TooltipContent side={tooltipSide}>{tooltip}</TooltipContent>
    </Tooltip>
  )
}
