/*
 * Finds the rows in parsed JSON and draws them as a table. jsonRowsForTable settles whether the
 * data fits a table at all. ToolResultTable then looks up the key of each column in each row, so
 * the columns alone decide which fields are shown and in what order.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { isRecord } from '../../../lib/is-record'

export type TableColumn = { key: string; label?: string }

/** How a tool wants its output to be shown. Ordinary tools have no wish. */
export type ToolOutputPresentation = { output: 'auto' | 'markdown' | 'table' | 'text' | 'code'; columns?: TableColumn[]; language?: string }

/** A list of records, alone or as the first list in a record. */
export function jsonRowsForTable(data: unknown): Record<string, unknown>[] | null {
  // Only the first list in a record counts: when it holds plain strings, the answer is null even
  // if a list of records follows. An empty list gives no rows rather than null, because every
  // holds for it.
  const list = isRecord(data) ? Object.values(data).find(Array.isArray) : data
  return Array.isArray(list) && list.every(isRecord) ? list : null
}

/**
 * Of 250 rows the first 200 are drawn, and the line below the table counts the other 50.
 */
const mostRows = 200

export function ToolResultTable({ rows, columns }: { rows: Record<string, unknown>[]; columns: TableColumn[] }) {
  const { t } = useI18n()
  // Null and undefined leave the cell blank, but 0 and false are written out. Without JSON a
  // nested record would read [object Object].
  const cellText = (value: unknown) => (typeof value === 'object' && value !== null ? JSON.stringify(value) : String(value ?? ''))
  return (
    <div className="p-2">
      <div className="w-fit max-w-full overflow-x-auto rounded-md border">
        <table className="tabular-nums">
          <thead className="bg-muted">
            <tr>{columns.map(({ key, label }) => <th key={key} className="px-2 py-1 text-start font-medium">{label ?? key}</th>)}</tr>
          </thead>
          <tbody>
            {rows.slice(0, mostRows).map((row, index) => (
              <tr key={index} className="border-t">
                {columns.map(({ key }) => <td key={key} className="px-2 py-1"><bdi>{cellText(row[key])}</bdi></td>)}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {rows.length > mostRows && (
        <p className="mt-1 text-meta text-muted-foreground">{t('chat.toolPart.moreRows', { count: rows.length - mostRows })}</p>
      )}
    </div>
  )
}
