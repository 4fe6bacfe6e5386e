import type { SelectedLineRange } from '@pierre/diffs'
import { selectionCommentKeyText } from '../../chat/quotes/read-selection'
import { translateNow } from '../../i18n/translate-now'
import { listColumns } from './diff-columns'
import type { DiffSide } from './diff-lines'

type Line = { lineNumber: number; side: DiffSide }

export type LineKeyActions = {
  select(range: SelectedLineRange | null): void
  /** `text` is what the key has typed. */
  comment(range: SelectedLineRange, text: string, goBack: () => void): void
}

export const lineSelector = '[data-line]'

/** One line of each column can be reached with the tab key, the others from there with the arrow keys. */
export function offerLines(container: HTMLElement): void {
  for (const column of listColumns(container)) {
    const lines = [...column.lines.children].filter((row) => row.matches(lineSelector)) as HTMLElement[]
    if (lines[0] && !lines.some(({ tabIndex }) => tabIndex === 0)) offerLine(lines[0])
  }
}

function offerLine(line: HTMLElement): void {
  for (const other of line.parentElement!.querySelectorAll(`:scope > ${lineSelector}[tabindex]`)) other.removeAttribute('tabindex')
  line.tabIndex = 0
  line.ariaDescription = translateNow('inlineComment.lines.keys')
}

export type LineKeys = {
  /** A line may be drawn anew while it has the focus. */
  keepFocus(): void
  end(): void
}

/** Lets the keys go from line to line, and comment on them. */
export function followLineKeys(container: HTMLElement, { select, comment }: LineKeyActions): LineKeys {
  let anchor: Line | null = null
  let focused: { line: Line; element: HTMLElement } | null = null
  const takeKey = (event: KeyboardEvent) => {
    const line = lineOf(event)
    if (!line) return
    const own = readLine(line)
    const text = event.key === 'Enter' ? '' : selectionCommentKeyText(event)
    if (text !== null) {
      event.preventDefault()
      comment(toRange(anchor ?? own, own), text, () => requestAnimationFrame(() => focusLine(container, own)))
      anchor = null
      return
    }
    const next = findNext(line, event.key)
    if (!next) return
    event.preventDefault()
    anchor = event.shiftKey ? (anchor ?? own) : null
    select(anchor && toRange(anchor, readLine(next)))
    offerLine(next)
    next.focus()
  }
  const keepFocus = () => {
    if (focused && document.activeElement === document.body) focusLine(container, focused.line)
  }
  const listeners = new AbortController()
  container.addEventListener('keydown', takeKey, { signal: listeners.signal })
  container.addEventListener('focusin', (event) => {
    const element = lineOf(event)
    focused = element && { line: readLine(element), element }
  }, { signal: listeners.signal })
  container.addEventListener('focusout', (event) => {
    const element = lineOf(event)
    queueMicrotask(() => {
      if (focused?.element !== element) return
      if (element?.isConnected) focused = null
      // Its place is taken by the same line, in colour for instance.
      else requestAnimationFrame(keepFocus)
    })
  }, { signal: listeners.signal })
  return { keepFocus, end: () => listeners.abort() }
}

function lineOf(event: Event): HTMLElement | null {
  const [target] = event.composedPath()
  return target instanceof HTMLElement && target.matches(lineSelector) ? target : null
}

export function readLine(line: HTMLElement): Line {
  const isOld = line.dataset.lineType === 'change-deletion' || line.closest('[data-code]')?.hasAttribute('data-deletions')
  return { lineNumber: Number(line.dataset.line), side: isOld ? 'deletions' : 'additions' }
}

export function toRange(from: Line, to: Line): SelectedLineRange {
  return { start: from.lineNumber, side: from.side, end: to.lineNumber, endSide: to.side }
}

function findNext(line: Element, key: string): HTMLElement | null {
  const step = key === 'ArrowDown' ? 'nextElementSibling' : key === 'ArrowUp' ? 'previousElementSibling' : null
  let next = step && line[step]
  while (step && next && !next.matches(lineSelector)) next = next[step]
  return next instanceof HTMLElement ? next : null
}

function focusLine({ shadowRoot }: HTMLElement, { lineNumber, side }: Line): void {
  const lines = [...(shadowRoot?.querySelectorAll<HTMLElement>(`[data-line="${lineNumber}"]`) ?? [])]
  const line = lines.find((other) => readLine(other).side === side)
  if (!line) return
  offerLine(line)
  line.focus({ preventScroll: true })
}
