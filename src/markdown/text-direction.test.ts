/*
 * Checks the direction chosen for texts of mixed scripts, both whole and after each character as
 * they grow.
 */
import { expect, test } from 'vitest'
import { directionOf } from './text-direction'

test.each([
  ['ספרייה רישיון React MIT Vue MIT Svelte MIT', 'rtl'],
  ['React – ספרייה של Meta, הנפוצה ביותר. TypeScript – בטוח. Next.js – מבוסס React', 'rtl'],
  ['React – مكتبة من Meta', 'rtl'],
  ['English Hebrew Save שמור Cancel ביטול', 'ltr'],
  ['The word שלום means hello', 'ltr'],
  ['1. 42 – 17 %', null],
])('%s', (text, direction) => {
  expect(directionOf(text)).toBe(direction)
  // It doesn't go back and forth while it is written.
  const shown = Array.from(text, (_, end) => directionOf(text.slice(0, end + 1)))
  // Going from null to a first direction is no turn. One change, as from ltr to rtl, is allowed.
  expect(shown.filter((now, index) => index > 0 && shown[index - 1] && now !== shown[index - 1]).length).toBeLessThan(2)
})
