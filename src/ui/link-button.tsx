import { Button, type ButtonProps } from './button'
import { mergeClassNames } from './class-names'

/** An action that reads as part of the text around it. */
export function LinkButton({ className, ...props }: Omit<ButtonProps, 'variant' | 'size'>) {
  return (
    <Button
      variant="link"
      className={mergeClassNames('h-auto pointer-coarse:h-auto rounded-sm border-0 p-0 text-[length:inherit] leading-[inherit] whitespace-normal', className)}
      {...props}
    />
  )
}
