import { afterPaint } from '../../ui/after-paint'
import { applyToggleState, createActionButton, type MarkdownIcon } from '../decorate-buttons'
import type { MarkdownDecorationContext, MarkdownLabels } from '../decoration-context'
import { type ColumnWidth, fitColumns } from './markdown-table-columns'
import './markdown-tables.css'
import { readTex } from '../selection-to-markdown'

// Tables scroll in a frame of their own, below the buttons that copy and save them. Their columns get fixed widths once the text
// is complete, so that nothing moves afterwards.

type TableLabels = Pick<MarkdownLabels, 'enableTableWrap' | 'disableTableWrap' | 'copyTable' | 'downloadTable'>

// ---- frame and buttons

export function decorateMarkdownTables(container: Element, { labels, tableCellWrap }: MarkdownDecorationContext): void {
  for (const table of container.querySelectorAll('table')) {
    if (table.closest('[data-markdown="table-wrapper"]')) continue
    const wrapper = createPart('table-wrapper')
    wrapper.dir = table.dir
    const scroll = createPart('table-scroll')
    wrapper.append(createToolbar(labels), scroll)
    table.replaceWith(wrapper)
    table.setAttribute('data-markdown', 'table')
    table.setAttribute('data-md-table-layout', 'pending')
    table.classList.add('mv-markdown-table')
    scroll.append(table)
    applyWrapState(wrapper, tableCellWrap, labels)
  }
}

export function applyMarkdownTableWrapState(container: Element, wrap: boolean, labels: TableLabels): void {
  for (const wrapper of container.querySelectorAll('[data-markdown="table-wrapper"]')) applyWrapState(wrapper, wrap, labels)
}

function applyWrapState(wrapper: Element, wrap: boolean, labels: TableLabels): void {
  const toggle = wrapper.querySelector('[data-md-action="toggle-table-wrap"]')
  if (toggle) applyToggleState(toggle, wrap, { enable: labels.enableTableWrap, disable: labels.disableTableWrap })
  wrapper.querySelector('table')?.classList.toggle('w-max', !wrap)
}

const formatNames = { csv: 'CSV', tsv: 'TSV', markdown: 'Markdown' } as const

export type TableFormat = keyof typeof formatNames

/** A long answer has many of them, all the same. */
const toolbars = new WeakMap<TableLabels, HTMLElement>()

function createToolbar(labels: TableLabels): Node {
  const original = toolbars.get(labels) ?? buildToolbar(labels)
  toolbars.set(labels, original)
  return original.cloneNode(true)
}

function buildToolbar(labels: TableLabels): HTMLElement {
  const toolbar = createPart('table-toolbar')
  toolbar.append(
    createActionButton('toggle-table-wrap', labels.enableTableWrap, 'textWrap'),
    createMenu('table-copy', labels.copyTable, 'copy', ['csv', 'tsv', 'markdown']),
    createMenu('table-download', labels.downloadTable, 'download', ['csv', 'markdown']),
  )
  return toolbar
}

/** A button and, beside it, what it opens. */
function createMenu(name: string, label: string, icon: MarkdownIcon, formats: readonly TableFormat[]): HTMLElement {
  const menu = document.createElement('div')
  menu.className = 'hidden'
  menu.setAttribute('data-md-menu', name)
  for (const format of formats) {
    const item = document.createElement('button')
    item.type = 'button'
    item.setAttribute('data-md-action', `${name}-${format}`)
    item.textContent = formatNames[format]
    menu.append(item)
  }
  const group = createPart('table-menu')
  const toggle = createActionButton(`${name}-toggle`, label, icon)
  toggle.setAttribute('aria-expanded', 'false')
  group.append(toggle, menu)
  return group
}

function createPart(name: string): HTMLElement {
  const element = document.createElement('div')
  element.setAttribute('data-markdown', name)
  return element
}

// ---- column widths

/** What the columns want, for as long as the table's font stays the same. */
type Measurement = { naturalWidths: number[]; font: string }

const measurements = new WeakMap<Element, Measurement>()

type Place = {
  table: HTMLTableElement
  font: string
  /** How wide a table may be before it scrolls; 0 when nobody knows, as in a text that isn't shown. */
  available: number
  /** Missing when the table must be measured. */
  naturalWidths?: number[]
}

/** Measuring takes the browser a while. Tables nobody sees yet wait for the next frames, so that a long text never stalls the page. */
const cellsPerFrame = 120

/** By container, the step that is to come next. */
const continuations = new WeakMap<Element, () => void>()

/**
 * Gives every table of the container its column widths. With `cachedOnly` nothing is measured: when that would be necessary, the
 * answer is false and nothing has changed.
 */
export function stabilizeMarkdownTableWidths(container: Element, wrap: boolean, { cachedOnly }: { cachedOnly: boolean }): boolean {
  const tables = container.isConnected ? [...container.querySelectorAll<HTMLTableElement>('table[data-markdown="table"]')] : []
  const places = tables.map(findPlace)
  if (cachedOnly && places.some(({ naturalWidths }) => !naturalWidths)) return false

  const due = places.filter((place) => !isLaidOut(place, wrap))
  const unmeasured = due.filter(({ naturalWidths }) => !naturalWidths)
  const next = chooseNext(unmeasured)
  measureColumns(container, next)
  for (const place of due) {
    if (place.naturalWidths) layOutTable(place, fitColumns(place.naturalWidths, place.available, wrap), wrap)
  }

  continuations.delete(container)
  if (next.length < unmeasured.length) {
    const proceed = () => {
      if (continuations.get(container) === proceed) stabilizeMarkdownTableWidths(container, wrap, { cachedOnly: false })
    }
    continuations.set(container, proceed)
    afterPaint(proceed)
  }
  return true
}

/** All that are in view, and of the others as many as one frame can take. */
function chooseNext(places: readonly Place[]): Place[] {
  const bottom = window.innerHeight
  let cells = 0
  return places.filter(({ table }) => {
    const { top, bottom: end } = table.getBoundingClientRect()
    const isInView = top < bottom && end > 0
    if (!isInView && cells >= cellsPerFrame) return false
    cells += table.querySelectorAll('td, th').length
    return true
  })
}

function findPlace(table: HTMLTableElement): Place {
  const font = readFont(table)
  const known = measurements.get(table)
  // A table that waits for its layout may have other rows than when it was measured.
  const isKnown = known?.font === font && table.getAttribute('data-md-table-layout') === 'fixed'
  return { table, font, available: readAvailableWidth(table), naturalWidths: isKnown ? known.naturalWidths : undefined }
}

/** Piece by piece: `font` as a whole is empty for elements whose digits have a style of their own, as here. */
export function readFont(element: Element): string {
  const { fontSize, fontFamily, fontWeight } = getComputedStyle(element)
  return [fontSize, fontFamily, fontWeight].join(' ')
}

/** The inner width of what the wrapper lies in, without the frame around the table. */
function readAvailableWidth(table: Element): number {
  const scroll = table.parentElement
  let parent = scroll?.closest('[data-markdown="table-wrapper"]')?.parentElement
  while (parent && getComputedStyle(parent).display === 'contents') parent = parent.parentElement
  if (!scroll || !parent) return 0
  const { paddingLeft, paddingRight } = getComputedStyle(parent)
  const frame = scroll.getBoundingClientRect().width - scroll.clientWidth
  return Math.max(0, Math.round(parent.clientWidth - parseFloat(paddingLeft) - parseFloat(paddingRight) - frame))
}

function isLaidOut({ table, available, font }: Place, wrap: boolean): boolean {
  const known = measurements.get(table)
  return (
    table.getAttribute('data-md-table-layout') === 'fixed' &&
    table.getAttribute('data-md-table-wrap') === String(wrap) &&
    table.getAttribute('data-md-table-width') === String(available) &&
    (!known || known.font === font)
  )
}

/** All tables in one go: the browser lays out their copies once. */
function measureColumns(container: Element, places: readonly Place[]): void {
  if (places.length === 0) return
  const box = document.createElement('div')
  box.setAttribute('data-md-table-measure', '')
  box.setAttribute('aria-hidden', 'true')
  const probes = places.map((place) => ({ place, columns: createProbes(place.table) }))
  for (const { columns } of probes) box.append(...columns)
  container.append(box)
  for (const { place, columns } of probes) {
    place.naturalWidths = columns.map((probe) => Math.ceil(probe.getBoundingClientRect().width))
    if (place.available > 0) measurements.set(place.table, { naturalWidths: place.naturalWidths, font: place.font })
  }
  box.remove()
}

/** One table for each column, with copies of its cells. */
function createProbes(table: HTMLTableElement): HTMLTableElement[] {
  const headers = [...(table.tHead?.rows ?? [])].filter(({ cells }) => cells.length > 0)
  const bodies = [...table.tBodies].flatMap(({ rows }) => [...rows]).filter(({ cells }) => cells.length > 0)
  const columns = Math.max(0, ...[...headers, ...bodies].map(({ cells }) => cells.length))
  return Array.from({ length: columns }, (_, column) => {
    const probe = document.createElement('table')
    probe.className = `${table.className} w-max`
    const body = probe.createTBody()
    const addCell = (row: HTMLTableRowElement, words: boolean) => {
      const cell = row.cells[column]?.cloneNode(true)
      if (!(cell instanceof HTMLElement)) return
      if (words) keepWordsWhole(cell)
      body.insertRow().append(cell)
    }
    for (const row of bodies.length > 0 ? bodies : headers) addCell(row, false)
    // A heading may wrap, but not within a word.
    if (bodies.length > 0) for (const row of headers) addCell(row, true)
    return probe
  })
}

function keepWordsWhole(cell: HTMLElement): void {
  const words = document.createElement('div')
  words.setAttribute('data-md-table-words', '')
  words.append(...cell.childNodes)
  cell.append(words)
}

function layOutTable({ table, available }: Place, columns: readonly ColumnWidth[], wrap: boolean): void {
  for (const code of table.querySelectorAll('code[data-markdown="inline-code"]')) {
    const cell = code.closest('td, th')
    const column = cell instanceof HTMLTableCellElement ? columns[cell.cellIndex] : undefined
    code.classList.toggle('whitespace-nowrap', !column?.isCapped)
  }
  const group = findColumnGroup(table, columns.length)
  columns.forEach(({ width }, index) => {
    const column = group.children[index]
    if (column instanceof HTMLElement) column.style.width = `${width}px`
  })
  const width = columns.reduce((sum, column) => sum + column.width, 0)
  table.style.tableLayout = 'fixed'
  table.style.width = `${width}px`
  // What scrolls must be in reach of the keyboard.
  if (available > 0 && width > available) table.parentElement?.setAttribute('tabindex', '0')
  else table.parentElement?.removeAttribute('tabindex')
  table.setAttribute('data-md-table-layout', 'fixed')
  table.setAttribute('data-md-table-wrap', String(wrap))
  table.setAttribute('data-md-table-width', String(available))
}

function findColumnGroup(table: HTMLTableElement, columns: number): Element {
  const own = table.querySelector(':scope > colgroup[data-md-table-columns]')
  if (own?.children.length === columns) return own
  own?.remove()
  const group = document.createElement('colgroup')
  group.setAttribute('data-md-table-columns', '')
  group.append(...Array.from({ length: columns }, () => document.createElement('col')))
  table.insertBefore(group, table.querySelector(':scope > :is(thead, tbody, tfoot)'))
  return group
}

// ---- copies and files

type Values = readonly string[]

/** What the table says, in a format other programs read. */
export function markdownTableText(table: Element, format: TableFormat): string {
  const headers = Array.from(table.querySelectorAll('thead th'), (cell) => readCell(cell, format))
  const readRow = (row: Element) => Array.from(row.querySelectorAll('td'), (cell) => readCell(cell, format))
  const rows = Array.from(table.querySelectorAll('tbody tr'), readRow)
  return writers[format](
    headers,
    rows.filter((cells) => cells.length > 0),
  )
}

const writers: { [format in TableFormat]: (headers: Values, rows: Values[]) => string } = {
  csv: (headers, rows) => [headers, ...rows].map((values) => values.map(quoteValue).join(',')).join('\n'),
  tsv: (headers, rows) => [headers, ...rows].map((values) => values.join('\t')).join('\n'),
  markdown: (headers, rows) => [writeRow(headers), writeRow(headers.map(() => '---')), rows.map(writeRow).join('\n')].join('\n'),
}

function writeRow(values: Values): string {
  return `| ${values.join(' | ')} |`
}

function quoteValue(value: string): string {
  return /[",\n\r]/.test(value) ? `"${value.replaceAll('"', '""')}"` : value
}

function readCell(cell: Element, format: TableFormat): string {
  const text = readNodes(cell, format).trim()
  // Only CSV can hold several lines in a value.
  return format === 'csv' ? text : text.replace(/\s*[\n\t]\s*/g, ' ')
}

function readNodes(parent: Element, format: TableFormat): string {
  return Array.from(parent.childNodes, (node) => readNode(node, format)).join('')
}

function readNode(node: Node, format: TableFormat): string {
  if (node.nodeType === Node.TEXT_NODE) return escapeText(node.nodeValue ?? '', format)
  if (!(node instanceof Element)) return ''
  if (node.localName === 'br') return '\n'
  // As the image's name, which stood there until it was loaded.
  if (node.localName === 'img') return escapeText(node.getAttribute('alt') ?? '', format)
  if (node.matches('.katex')) return format === 'markdown' ? `$${readTex(node).replaceAll('|', String.raw`\|`)}$` : readTex(node)
  const address = node.localName === 'a' ? node.getAttribute('href') : null
  return address ? writeAddress(address.replaceAll(' ', '%20'), node, format) : readNodes(node, format)
}

function escapeText(text: string, format: TableFormat): string {
  return format === 'markdown' ? text.replace(/[\\|]/g, String.raw`\$&`) : text
}

function writeAddress(address: string, link: Element, format: TableFormat): string {
  if (format !== 'markdown') return address
  const text = readNodes(link, format).replace(/[[\]]/g, String.raw`\$&`)
  const safe = address.replaceAll('|', '%7C')
  const target = /[()]/.test(safe) ? `<${safe.replaceAll('<', '%3C').replaceAll('>', '%3E')}>` : safe
  return `[${text}](${target})`
}
