/*
 * Pins down how conflicting class names are merged, with the theme's own names among them.
 */
import { expect, test } from 'vitest'
import { mergeClassNames } from './class-names'

test('the later of two utilities for the same thing wins, and our own sizes are not taken for colours', () => {
  // `text-meta` replaces the size `text-ui` but leaves the colour `text-foreground`; `false` and
  // `undefined` vanish.
  expect(mergeClassNames('px-3 text-ui text-foreground', false, undefined, 'text-meta')).toBe('px-3 text-foreground text-meta')
  expect(mergeClassNames('h-8 shadow-popup', 'h-touch shadow-dialog')).toBe('h-touch shadow-dialog')
  // Names outside the table, such as `mv-field`, never conflict, so both stay.
  expect(mergeClassNames('mv-field text-primary', 'mv-raised text-muted-foreground')).toBe('mv-field mv-raised text-muted-foreground')
})
