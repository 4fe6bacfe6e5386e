import type { LeadingRow } from './model-list-rows'

type ReadRow = (close: () => void) => LeadingRow | null

const entered: ReadRow[] = []

/** What other rooms offer at the top of the composer's model picker. Asked each time that it is drawn. */
export function enterModelPickerRow(readRow: ReadRow): void {
  entered.push(readRow)
}

export function readModelPickerRows(close: () => void): LeadingRow[] {
  return entered.flatMap((readRow) => readRow(close) ?? [])
}
