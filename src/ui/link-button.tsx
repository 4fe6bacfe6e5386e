import { Button, type ButtonProps } from './button'
import { mergeClassNames } from './class-names'

type LinkButtonProps = Omit<ButtonProps, 'variant' | 'size'> & {
  /** No text stands around it, so it can be as high as a finger needs. */
  isAlone?: boolean
}

/** An action that reads as part of the text around it. */
export function LinkButton({ isAlone = false, className, ...props }: LinkButtonProps) {
  const look = 'h-auto max-w-full pointer-coarse:h-auto rounded-sm border-0 p-0 text-[length:inherit] leading-[inherit] whitespace-normal'
  return <Button variant="link" className={mergeClassNames(look, isAlone && 'pointer-coarse:min-h-touch', className)} {...props} />
}
