/*
 * Shows the same children in a popover or, on a mobile device, in an overlay with a title. The
 * caller owns the open state in both cases.
 */
import { cloneElement, type ReactElement, type ReactNode } from 'react'
import { useDeviceInfo } from '../../runtime/platform'
import { mergeClassNames } from '../class-names'
import { MobileOverlay } from '../dialogs/mobile-overlay'
import { Popover, PopoverContent, PopoverTrigger } from './popover'

type PopoverOrSheetProps = {
  /** The button that opens it. */
  trigger: ReactElement<{ onClick?: () => void }>
  open: boolean
  onOpenChange: (open: boolean) => void
  /**
   * The sheet's title; the popover has it only as its `aria-label`.
   */
  title: string
  /** Of the popover, for its width. */
  className: string
  children: ReactNode
}

/** A list beside its button, or on a phone a sheet. */
export function PopoverOrSheet({ trigger, open, onOpenChange, title, className, children }: PopoverOrSheetProps) {
  const { isMobile } = useDeviceInfo()
  // Here the trigger's own `onClick` is replaced, not joined. The children exist only while the
  // sheet is open, so their state starts afresh each time.
  if (isMobile) {
    return (
      <>
        {cloneElement(trigger, { onClick: () => onOpenChange(true) })}
        <MobileOverlay open={open} title={title} onClose={() => onOpenChange(false)}>
          {open && children}
        </MobileOverlay>
      </>
    )
  }
  return (
    <Popover open={open} onOpenChange={onOpenChange}>
      <PopoverTrigger asChild>{trigger}</PopoverTrigger>
      <PopoverContent className={mergeClassNames('overflow-hidden p-0', className)} aria-label={title}>
        {children}
      </PopoverContent>
    </Popover>
  )
}
