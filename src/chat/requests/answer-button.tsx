import { useUIStore } from '../../shell/ui-store'
import { Button, type ButtonProps } from '../../ui/button'
import { mergeClassNames } from '../../ui/class-names'
import { swallowHeldKey } from '../../ui/deliberate-press'

type AnswerButtonProps = Omit<ButtonProps, 'onClick' | 'disabled'> & {
  /** While false the button does nothing, but keeps the focus. */
  isReady: boolean
  /** Keeps the look of a ready button for a moment in which a press may still be meant for something else. */
  looksReady?: boolean
  /** The button only turns the page, which may be done in quick succession. */
  isStep?: boolean
  onPress(): void
}

/** One press, one answer: neither the second half of a double click nor a held key counts. */
export function AnswerButton({ isReady, looksReady = isReady, isStep = false, onPress, className, ...props }: AnswerButtonProps) {
  const isMobile = useUIStore((state) => state.isMobile)
  return (
    <Button
      size={isMobile ? 'touch' : 'sm'}
      {...props}
      aria-disabled={!isReady}
      // In a narrow card its words take a second line.
      className={mergeClassNames(
        'h-auto min-h-7 max-w-full px-3 py-0.5 @max-lg:px-2.5 leading-4 whitespace-normal transition-opacity pointer-coarse:min-h-touch',
        isMobile && 'min-h-touch',
        looksReady && 'aria-disabled:opacity-100',
        className,
      )}
      onKeyDown={(event) => event.repeat && event.key === 'Enter' && event.preventDefault()}
      onClick={({ detail: clicks }) => {
        if (!isReady || (clicks > 1 && !isStep)) return
        if (clicks === 0) swallowHeldKey()
        onPress()
      }}
    />
  )
}
