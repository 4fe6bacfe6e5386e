// How wide the columns of a table are, from how wide their contents want to be.

const smallestColumn = 120
/** Where nobody knows how much room there is. */
const widestUnboundedColumn = 320

export type ColumnWidth = {
  width: number
  /** The content of the column wants more and has to wrap. */
  isCapped: boolean
}

/** Without `wrap` a table may become wider than its place and scrolls. */
export function fitColumns(naturalWidths: readonly number[], available: number, wrap: boolean): ColumnWidth[] {
  const cap = Math.max(available || widestUnboundedColumn, smallestColumn)
  const wanted = naturalWidths.map((width) => Math.min(Math.max(width, smallestColumn), cap))
  const widths = wrap && available > 0 ? shareWidth(wanted, available) : wanted
  return widths.map((width, column) => ({ width, isCapped: (naturalWidths[column] ?? 0) > width }))
}

/** Narrow columns keep their width, and the wide ones get equal shares of what is left. */
function shareWidth(wanted: readonly number[], available: number): number[] {
  const widths = [...wanted]
  let open = wanted.map((_, column) => column)
  let budget = available
  while (open.length > 0) {
    const share = budget / open.length
    const wide = open.filter((column) => (wanted[column] ?? 0) > share)
    if (wide.length === open.length) {
      for (const column of open) widths[column] = Math.max(smallestColumn, Math.floor(share))
      break
    }
    for (const column of open) {
      if (!wide.includes(column)) budget -= wanted[column] ?? 0
    }
    open = wide
  }
  return widths
}
