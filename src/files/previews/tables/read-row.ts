/** The line of the text in which the row in the middle of a table begins, from 1. Undefined for somebody who has not scrolled yet. */
export function findReadRow(table: Element): number | undefined {
  if (table.scrollTop === 0) return undefined
  const middle = table.getBoundingClientRect().top + table.clientHeight / 2
  const rows = [...table.querySelectorAll<HTMLElement>('[data-line]')]
  const row = rows.find((shown) => shown.getBoundingClientRect().bottom > middle)
  return row && Number(row.dataset.line)
}
