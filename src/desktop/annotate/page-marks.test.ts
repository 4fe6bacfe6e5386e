/*
 * Checks that cutting oversized marks leaves a person's own comment whole, by parsing one set that
 * goes beyond several limits and describing the result.
 */
import { expect, it } from 'vitest'
import { describeMarks, pageMarks } from './page-marks'

const box = { x: 1, y: 2, width: 3, height: 4 }
const element = {
  tag: 'a',
  text: 'Rolls',
  selector: 'a',
  path: 'body > a',
  ancestry: ['body', 'nav#rolls.menu'],
  attributes: { href: '#'.repeat(9_000) },
  styles: {},
  bounds: box,
}

it('keeps all that a person has written, however long the rest is', () => {
  const comment = `${'at oven.bake() '.repeat(2_000)}the end`
  const marks = pageMarks.parse({
    pageUrl: `https://bakery.example/?state=${'x'.repeat(9_000)}`,
    pageTitle: 'Bakery',
    viewport: { width: 800, height: 600 },
    devicePixelRatio: 2,
    comment,
    elements: Array(101).fill(element),
    regions: [],
    strokes: [Array(200_000).fill({ x: 5, y: 6 })],
  })
  const description = describeMarks(marks, { intro: 'On the page.', hasPicture: true })
  // The comment has 15 × 2,000 + 7 = 30,007 characters: under its own limit of 100,000, though far
  // above the 2,000 for other texts.
  expect(description).toContain(`Comment: ${comment}`)
  expect(description).toContain('Drawing 1: x=5, y=6, width=0, height=0')
  expect(description).toContain('- Ancestry: body > nav#rolls.menu')
  // A hundred elements with a link cut to 2,000 characters make somewhat over 200,000; uncut they
  // would pass 900,000.
  expect(description.length).toBeLessThan(300_000)
})
