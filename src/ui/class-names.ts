import { clsx, type ClassValue } from 'clsx'
import { extendTailwindMerge } from 'tailwind-merge'

// Utilities whose names come from our own theme: without them "text-meta" would count as a colour, like "text-muted-foreground".
const merge = extendTailwindMerge({
  extend: {
    theme: {
      text: ['title', 'ui-header', 'ui', 'ui-label', 'meta', 'micro', 'code', 'markdown'],
      shadow: ['thumb', 'popup', 'dialog'],
      spacing: ['touch'],
    },
  },
})

/** Joins class names. Of two utilities for the same thing the later one wins, so a caller's classes come last. */
export function mergeClassNames(...classes: ClassValue[]): string {
  return merge(clsx(classes))
}

/** The properties of a headless primitive, with class names as plain text. */
export type WithClassName<Props> = Omit<Props, 'className'> & { className?: string }
