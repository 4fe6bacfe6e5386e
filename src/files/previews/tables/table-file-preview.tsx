/*
 * Shows delimited text as a table below a bar with its size and counts. The content is parsed with
 * a row cap for display, and again without one only when copying needs rows past the end of what
 * is kept. The virtualizer picks the rows to draw, gaps stand in for the others, and column widths
 * are measured over all kept records. Records and their lines count the header as 0, while the
 * virtualizer counts from the first row below it, which is why indexes shift by one between them.
 */
import { defaultRangeExtractor, useVirtualizer } from '@tanstack/react-virtual'
import { Fragment, useCallback, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react'
import { formatFileSize } from '../../../i18n/file-size'
import { useI18n } from '../../../i18n/i18n-provider'
import { byCount } from '../../../i18n/plural-forms'
import { ArtifactInfoBar } from '../artifact-info-bar'
import { copyRowsFrom, findMarkedEnds } from './copy-rows'
import { type DelimitedTable, findDelimiter, parseDelimitedText } from './parse-delimited-text'

type TableFilePreviewProps = {
  path: string
  content: string
  sizeBytes: number | undefined
  /** Of the text: where it was read before. */
  line?: number
}

/** The text of a spreadsheet as a table. */
export function TableFilePreview({ path, content, sizeBytes, line }: TableFilePreviewProps) {
  const { t } = useI18n()
  const delimiter = useMemo(() => (path.toLowerCase().endsWith('.tsv') ? '\t' : findDelimiter(content)), [path, content])
  const table = useMemo(() => parseDelimitedText(content, delimiter), [content, delimiter])
  // Infinity lifts the cap of 2,000 rows. The callback keeps its identity until the text changes,
  // as the effect that attaches the copy listeners depends on it.
  const readAll = useCallback(() => {
    const { header, rows } = parseDelimitedText(content, delimiter, Infinity)
    return [header, ...rows]
  }, [content, delimiter])
  const { rows, totalRows, columnCount, truncated } = table
  return (
    <div className="flex h-full min-h-0 flex-col">
      <ArtifactInfoBar
        items={[
          t(byCount(totalRows, 'filesView.artifact.table.rowsSingle', 'filesView.artifact.table.rowsPlural'), {
            rows: totalRows,
            columns: columnCount,
          }),
          columnCount > mostColumns && t('filesView.artifact.table.columnsTruncated', { shown: mostColumns }),
          truncated && t('filesView.artifact.table.truncated', { shown: rows.length, total: totalRows }),
          formatFileSize(sizeBytes),
        ]}
      />
      {columnCount === 0 ? (
        <p className="m-auto p-6 text-muted-foreground">{t('filesView.artifact.table.empty')}</p>
      ) : (
        <Rows {...{ table, readAll, line }} label={path.slice(path.lastIndexOf('/') + 1)} />
      )}
    </div>
  )
}

/**
 * In pixels, and equal to the h-7 of the rows at a root font size of 16. Rows are never measured,
 * so if the two differ, gaps and scroll positions drift from what is drawn.
 */
const rowHeight = 28
/** Each row in sight has all of them. */
const mostColumns = 200
/** In characters: 32 rem at the size of the table. */
const widestColumn = 66

type RowsProps = { table: DelimitedTable; readAll: () => string[][]; line: number | undefined; label: string }

/** Only the rows in sight are in the page, so that the widths of the columns can't follow from them. */
function Rows({ table: { header, rows, lines, columnCount }, readAll, line, label }: RowsProps) {
  const scroller = useRef<HTMLDivElement>(null)
  const count = Math.min(columnCount, mostColumns)
  // With the header at 0, an index here is the aria-rowindex less 1, which is how the copying code
  // slices these records.
  const records = useMemo(() => [header, ...rows], [header, rows])
  const widths = useMemo(() => measureColumns(records, count), [records, count])
  useEffect(() => copyRowsFrom(records, readAll, scroller.current!), [records, readAll])
  // oxlint-disable-next-line react/incompatible-library -- its answers are only read while drawing
  const list = useVirtualizer({
    count: rows.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => rowHeight,
    overscan: 20,
    // Rows that hold an end of the selection stay in the page when scrolled out of sight, since
    // removing their nodes would move that end. The heading becomes -1 and is dropped. The order
    // matters because each gap is computed from the row before: with row 3 marked and 40 the next
    // one shown, it is 1120 - 112 = 1008 pixels, or 36 rows.
    rangeExtractor: (range) => {
      const marked = findMarkedEnds(scroller.current).map((row) => row - 1)
      const known = marked.filter((index) => index >= 0 && index < range.count)
      return [...new Set([...defaultRangeExtractor(range), ...known])].sort((one, other) => one - other)
    },
  })
  const [sought] = useState(() => line && lines.findLastIndex((begin) => begin <= line))
  useLayoutEffect(() => {
    // Into the middle.
    if (sought) scroller.current!.scrollTop = (sought + 0.5) * rowHeight - scroller.current!.clientHeight / 2
  }, [sought])
  const shown = list.getVirtualItems()
  const columns = Array.from({ length: count }, (_, column) => column)
  // Room for the rows below the last one drawn, so that the scroll height stays that of the whole
  // list.
  const after = list.getTotalSize() - (shown.at(-1)?.end ?? 0)
  return (
    <div
      ref={scroller}
      dir="ltr"
      tabIndex={0}
      role="region"
      aria-label={label}
      className="min-h-0 flex-1 overflow-auto overscroll-x-contain -outline-offset-2"
    >
      <table
        aria-rowcount={rows.length + 1}
        className="table-fixed border-separate border-spacing-0 font-mono text-meta"
        style={{ width: 0 }}
      >
        <colgroup>
          {columns.map((column) => (
            <col key={column} style={{ width: `calc(${widths[column]}ch + 1.75rem)` }} />
          ))}
        </colgroup>
        <thead>
          <tr aria-rowindex={1} className="h-7">
            {columns.map((column) => (
              <th
                key={column}
                scope="col"
                title={header[column]}
                className="sticky top-0 truncate border-e border-b bg-muted px-3 text-start font-medium last:border-e-0"
              >
                {header[column]}
              </th>
            ))}
          </tr>
        </thead>
        <tbody>
          {shown.map(({ index, start }, place) => (
            <Fragment key={index}>
              <Gap height={start - (shown[place - 1]?.end ?? 0)} />
              <tr aria-rowindex={index + 2} data-line={lines[index + 1]} className={index % 2 === 1 ? 'h-7 bg-muted' : 'h-7'}>
                {columns.map((column) => (
                  <td key={column} title={rows[index]![column]} className="truncate px-3">
                    {rows[index]![column]}
                  </td>
                ))}
              </tr>
            </Fragment>
          ))}
          <Gap height={after} />
        </tbody>
      </table>
    </div>
  )
}

/** In place of rows that are not in the page. */
function Gap({ height }: { height: number }) {
  // Rows that follow each other directly have a gap of 0 and get no element between them.
  return height > 0 && <tr aria-hidden="true" style={{ height }} />
}

/**
 * Widths are in characters, from 2 up to the widest allowed. A column that has reached the limit
 * is not measured again, which spares work in long tables. Short records simply leave the later
 * columns as they are.
 */
function measureColumns(records: readonly string[][], count: number): number[] {
  const widths = Array.from({ length: count }, () => 2)
  for (const record of records) {
    for (const [column, text] of record.slice(0, count).entries()) {
      if (widths[column]! < widestColumn) widths[column] = Math.min(widestColumn, Math.max(widths[column]!, measureText(text)))
    }
  }
  return widths
}

/** Letters of East Asia take the room of two others. */
const wideLetters = /[\u1100-\u115f\u2e80-\ua4cf\uac00-\ud7a3\uf900-\ufaff\uff01-\uff60]/g

function measureText(text: string): number {
  // A text of two wide letters, a blank and two digits measures 5 + 2 = 7. Looking for wide
  // letters in the first 66 is enough, as anything longer reaches the limit by its length alone.
  return text.length + (text.slice(0, widestColumn).match(wideLetters)?.length ?? 0)
}
