import type { MouseEvent, ReactNode } from 'react'
import { Button, type ButtonProps } from '../../../ui/button'
import { mergeClassNames } from '../../../ui/class-names'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../ui/tooltip'

type FooterButtonProps = ButtonProps & {
  label: string
  /** Below the label in the tooltip. */
  hint?: ReactNode
}

const keepFocusInEditor = (event: MouseEvent) => event.preventDefault()

/** A press leaves the caret where it is. */
export function FooterButton({ label, hint, className, ...props }: FooterButtonProps) {
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="icon"
          aria-label={label}
          className={mergeClassNames('mv-touch-target pointer-coarse:h-8 pointer-coarse:min-w-8', className)}
          onMouseDown={keepFocusInEditor}
          {...props}
        />
      </TooltipTrigger>
      <TooltipContent side="top" sideOffset={4}>
        {label}
        {hint && <span className="block text-muted-foreground">{hint}</span>}
      </TooltipContent>
    </Tooltip>
  )
}
