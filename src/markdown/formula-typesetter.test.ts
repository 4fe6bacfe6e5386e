/*
 * Checks that costly formulas share one time budget, while short ones without definitions are
 * typeset even after it is used up.
 */
import { expect, test, vi } from 'vitest'
import { typesetFormula } from './formula-typesetter'

vi.mock('./diagrams/sanitize-drawing', () => ({ sanitizeDrawing: (markup: string) => markup }))

test('many short formulas that define much hold up the window for a moment only, and no other formula with them', () => {
  expect(typesetFormula(String.raw`\def\R{\mathbb{R}} x \in \R`, false)).toContain('katex')
  // Each \b stands for eight rows of 300 ampersands, so five of them ask for 12,000 from under 500
  // characters.
  const cells = String.raw`\def\a{${'&'.repeat(300)}\\}\def\b{${String.raw`\a`.repeat(8)}}`
  const formulas = Array.from(
    { length: 30 },
    (_, index) => String.raw`${cells}\begin{matrix}${String.raw`\b`.repeat(5)}${index}\end{matrix}`,
  )
  expect(formulas.filter((tex) => typesetFormula(tex, true)).length).toBeLessThan(20)
  expect(typesetFormula(String.raw`\frac{a}{b}`, false)).toContain('katex')
})

test('long formulas that are slow stay text after the first ones, and short ones are still set', async () => {
  // A fresh copy of the module starts with nothing spent, whatever the test before has used up.
  vi.resetModules()
  const typesetter = await import('./formula-typesetter')
  let time = 0
  // Two readings per formula make each cost 300, so the sum reaches 1,200 with the fourth and the
  // fifth is refused.
  vi.spyOn(performance, 'now').mockImplementation(() => (time += 300))
  const formulas = Array.from({ length: 10 }, (_, index) => index + '+x'.repeat(600))
  expect(formulas.filter((tex) => typesetter.typesetFormula(tex, true))).toHaveLength(4)
  expect(typesetter.typesetFormula('x^2', false)).toContain('katex')
  vi.restoreAllMocks()
})
