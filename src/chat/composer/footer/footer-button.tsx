/*
 * The shared icon button of the footer: `label` serves both as its accessible name and as the
 * tooltip's text, since an icon alone says neither.
 */
import type { ReactNode } from 'react'
import { Button, type ButtonProps } from '../../../ui/button'
import { mergeClassNames } from '../../../ui/class-names'
import { keepFocus } from '../../../ui/keep-focus'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../ui/popups/tooltip'

type FooterButtonProps = ButtonProps & {
  label: string
  /** Below the label in the tooltip. */
  hint?: ReactNode
}

/** A press leaves the caret where it is. */
export function FooterButton({ label, hint, className, ...props }: FooterButtonProps) {
  // The remaining props are spread last, so a caller can replace the variant, the size or even the
  // mouse handler, while `className` is merged. The spread also carries what a surrounding
  // `asChild` trigger passes in, which lets this button open a menu.
  return (
    <Tooltip>
      <TooltipTrigger asChild>
        <Button
          variant="ghost"
          size="icon"
          aria-label={label}
          className={mergeClassNames(
            'mv-touch-target pointer-coarse:h-8 pointer-coarse:min-w-8 pointer-coarse:@min-[18rem]/footer:mx-1.25',
            className,
          )}
          onMouseDown={keepFocus}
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
