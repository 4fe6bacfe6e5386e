import { clsx, type ClassValue } from 'clsx'
import { createTailwindMerge } from 'tailwind-merge'
import { utilities } from './class-groups'

const merge = createTailwindMerge(() => utilities)

/** Joins class names. Of two utilities for the same thing the later one wins, so a caller's classes come last. */
export function mergeClassNames(...classes: ClassValue[]): string {
  return merge(clsx(classes))
}

/** The properties of a headless primitive, with class names as plain text. */
export type WithClassName<Props> = Omit<Props, 'className'> & { className?: string }
