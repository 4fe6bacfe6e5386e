import type { SelectedLineRange } from '@pierre/diffs'
import { selectionCommentKeyText } from '../../kit/quotes/read-selection'
import { translateNow } from '../../i18n/translate-now'
import { untilPainted } from '../../ui/after-paint'
import { farKeys, findScroller } from '../../ui/row-keys'
import { listColumns } from './diff-columns'
import type { DiffSide } from './diff-lines'
import { nameHeight } from './steady-scroll'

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
  let farStepsUnderWay = 0
  const moveTo = (next: HTMLElement, from: Line | null, isInSight = false) => {
    anchor = from && (anchor ?? from)
    select(anchor && toRange(anchor, readLine(next)))
    offerLine(next)
    next.focus({ preventScroll: isInSight })
  }
  const takeKey = (event: KeyboardEvent) => {
    const line = lineOf(event)
    const way = event.ctrlKey || event.metaKey || event.altKey ? undefined : farKeys[event.key]
    // Also from a button between the lines, which would go with them. Whoever holds the key goes on before a line has the focus.
    if (way && (container.shadowRoot?.activeElement || farStepsUnderWay > 0)) {
      event.preventDefault()
      const from = !event.shiftKey ? null : line ? readLine(line) : anchor
      farStepsUnderWay += 1
      return void goFar(container, way, line).then((next) => {
        farStepsUnderWay -= 1
        if (next && farStepsUnderWay === 0) moveTo(next, from, true)
      })
    }
    if (!line) return
    const own = readLine(line)
    const hasModifier = event.ctrlKey || event.metaKey || event.altKey
    const text = event.key === 'Enter' && !hasModifier ? '' : selectionCommentKeyText(event)
    if (text !== null) {
      event.preventDefault()
      comment(toRange(anchor ?? own, own), text, () => requestAnimationFrame(() => focusLine(container, own)))
      anchor = null
      return
    }
    const next = findNext(line, event.key)
    if (!next) return
    event.preventDefault()
    moveTo(next, event.shiftKey ? own : null)
  }
  const keepFocus = () => {
    if (focused && document.activeElement === document.body) focusLine(container, focused.line)
  }
  const listeners = new AbortController()
  container.addEventListener('keydown', takeKey, { signal: listeners.signal })
  // Outside nobody is told when the focus goes from one line to another, or to a line from the diff itself.
  const lines = container.shadowRoot!
  lines.addEventListener(
    'focusin',
    (event) => {
      const element = lineOf(event)
      focused = element && { line: readLine(element), element }
    },
    { signal: listeners.signal },
  )
  lines.addEventListener(
    'focusout',
    (event) => {
      const element = lineOf(event)
      queueMicrotask(() => {
        if (focused?.element !== element) return
        if (element?.isConnected) focused = null
        // The element was replaced by one for the same line, in colour for instance.
        else requestAnimationFrame(keepFocus)
      })
    },
    { signal: listeners.signal },
  )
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

/**
 * Scrolls within the diff and answers a line there: `way` is in heights of the view. Lines exist only around the screen, so that the diff
 * itself holds the focus meanwhile.
 */
async function goFar(container: HTMLElement, way: number, from: HTMLElement | null): Promise<HTMLElement | undefined> {
  const area = findScroller(container)
  // A diff that is seen whole is its own area, and begins below the name.
  const coveredHeight = area === container ? 0 : nameHeight
  const column = Math.max(
    0,
    listColumns(container).findIndex(({ lines }) => lines === from?.parentElement),
  )
  container.tabIndex = -1
  container.classList.add('outline-none')
  container.focus({ preventScroll: true })
  const scroll = () => {
    const [view, diff] = [area.getBoundingClientRect(), container.getBoundingClientRect()]
    const [toStart, toEnd] = [Math.min(0, diff.top - view.top - coveredHeight), Math.max(0, diff.bottom - view.bottom)]
    area.scrollTop += Math.max(toStart, Math.min(toEnd, way * (area.clientHeight - coveredHeight)))
  }
  scroll()
  await untilPainted()
  // Lines that were never drawn may be higher than was thought.
  if (!Number.isFinite(way)) {
    scroll()
    await untilPainted()
  }
  if (document.activeElement !== container || container.shadowRoot?.activeElement) return undefined
  const { top, bottom } = area.getBoundingClientRect()
  const lines = [...(listColumns(container)[column]?.lines.children ?? [])].filter((row) => {
    const place = row.getBoundingClientRect()
    return row.matches(lineSelector) && place.bottom > top + coveredHeight + 1 && place.top < bottom - 1
  })
  const whole = lines.filter((line) => {
    const place = line.getBoundingClientRect()
    return place.top > top + coveredHeight - 1 && place.bottom < bottom + 1
  })
  // A paragraph may be higher than the view.
  return (whole.length > 0 ? whole : lines).at(way < 0 ? 0 : -1) as HTMLElement | undefined
}

function focusLine({ shadowRoot }: HTMLElement, { lineNumber, side }: Line): void {
  const lines = [...(shadowRoot?.querySelectorAll<HTMLElement>(`[data-line="${lineNumber}"]`) ?? [])]
  const line = lines.find((other) => readLine(other).side === side)
  if (!line) return
  offerLine(line)
  line.focus({ preventScroll: true })
}
