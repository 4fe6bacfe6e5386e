/*
 * Calls fitColumns with natural widths, the room available and the wrap flag, and checks the
 * resulting widths and the indexes of the capped columns.
 */
import { expect, test } from 'vitest'
import { fitColumns } from './markdown-table-columns'

// With 701 for 900, 130 and 600, an equal share is about 233. The 130 fits and stays, and the
// remaining 571 give 285.5 for each of the others, rounded down to 285.
test.each([
  {
    name: 'the wide one takes what the others leave',
    wrap: true,
    available: 400,
    natural: [50, 500, 80],
    widths: [120, 160, 120],
    capped: [1],
  },
  { name: 'without wrapping the table scrolls', wrap: false, available: 400, natural: [50, 500, 80], widths: [120, 400, 120], capped: [1] },
  { name: 'two wide ones share', wrap: true, available: 701, natural: [900, 130, 600], widths: [285, 130, 285], capped: [0, 2] },
  {
    name: 'too many scroll all the same',
    wrap: true,
    available: 300,
    natural: [150, 150, 150],
    widths: [120, 120, 120],
    capped: [0, 1, 2],
  },
  { name: 'enough room for all', wrap: true, available: 900, natural: [200, 300], widths: [200, 300], capped: [] },
  { name: 'nobody knows how much room there is', wrap: true, available: 0, natural: [50, 500], widths: [120, 320], capped: [1] },
])('columns: $name', ({ wrap, available, natural, widths, capped }) => {
  const columns = fitColumns(natural, available, wrap)
  expect(columns.map(({ width }) => width)).toEqual(widths)
  expect(columns.flatMap(({ isCapped }, index) => (isCapped ? [index] : []))).toEqual(capped)
})
