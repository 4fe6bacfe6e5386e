import type { ComponentProps } from 'react'
import { AsChild, childElement } from './as-child'
import { mergeClassNames } from './class-names'

// The border is there in every variant, so that a button that changes its variant keeps its size.
const base =
  'inline-flex shrink-0 items-center justify-center gap-1.5 border border-transparent ' +
  'text-ui font-medium whitespace-nowrap select-none ' +
  'disabled:pointer-events-none disabled:opacity-50 aria-disabled:pointer-events-none aria-disabled:opacity-50'

const variants = {
  default: 'bg-primary text-primary-foreground hover:bg-primary-hover active:bg-primary-active',
  destructive: 'border-error-border bg-error-background text-error hover:border-error active:bg-error-border',
  outline: 'border-border text-foreground hover:bg-hover active:bg-active data-popup-open:bg-hover',
  secondary: 'bg-active text-foreground hover:bg-foreground/15 active:bg-foreground/20 data-popup-open:bg-foreground/15',
  ghost:
    'text-muted-foreground hover:bg-hover hover:text-foreground active:bg-active ' +
    'data-popup-open:bg-hover data-popup-open:text-foreground',
  link: 'text-primary underline-offset-4 hover:underline active:text-foreground',
  chip:
    'rounded-full border-border text-muted-foreground hover:bg-hover hover:text-foreground active:bg-active ' +
    'aria-pressed:border-border-strong aria-pressed:bg-selection aria-pressed:text-foreground aria-pressed:hover:bg-foreground/15',
}

const sizes = {
  xs: 'h-6 rounded-md px-2 text-meta',
  sm: 'mv-touch-target h-7 rounded-md px-3 pointer-coarse:h-9',
  default: 'h-8 rounded-md px-3.5 pointer-coarse:h-touch',
  lg: 'h-9 rounded-lg px-4 pointer-coarse:h-touch',
  icon: 'size-7 rounded-md',
  /** What a finger must hit, on phones and tablets. */
  touch: 'h-touch rounded-lg px-4',
}

export type ButtonVariant = keyof typeof variants
export type ButtonSize = keyof typeof sizes

export type ButtonProps = ComponentProps<'button'> & {
  variant?: ButtonVariant
  size?: ButtonSize
  /** Gives the look and the handlers to the one element inside, a link for instance. */
  asChild?: boolean
}

/** The look of a button, for buttons that something else draws. */
export function buttonClassNames(variant: ButtonVariant, size: ButtonSize, className?: string): string {
  return mergeClassNames(base, sizes[size], variants[variant], className)
}

export function Button({ variant = 'default', size = 'default', asChild, type, className, children, ...props }: ButtonProps) {
  const attributes = { 'data-slot': 'button', className: buttonClassNames(variant, size, className), ...props }
  const element = childElement(asChild, children)
  if (element) return <AsChild element={element} {...(type && { type })} {...attributes} />
  return (
    <button type={type ?? 'button'} {...attributes}>
      {children}
    </button>
  )
}
