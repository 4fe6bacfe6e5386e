import { useRef } from 'react'
import { Button, type ButtonProps } from '../button'
import { mergeClassNames } from '../class-names'
import { useIsArmed } from '../deliberate-press'
import { useSharedRef } from '../shared-ref'

type ConfirmingButtonProps = ButtonProps & {
  /** What the dialog asks. */
  question: unknown
}

/** Does what a question asks about. A press that comes too soon after the question was aimed at what stood there before, and does nothing. */
export function ConfirmingButton({ ref, question, className, onClick, ...props }: ConfirmingButtonProps) {
  const own = useRef<HTMLButtonElement>(null)
  const isArmed = useIsArmed(own, question)
  return (
    <Button
      ref={useSharedRef(own, ref)}
      size="sm"
      {...props}
      aria-disabled={!isArmed}
      className={mergeClassNames('enabled:aria-disabled:opacity-100', className)}
      // A form would be sent all the same.
      onClick={(event) => (isArmed ? onClick?.(event) : event.preventDefault())}
    />
  )
}
