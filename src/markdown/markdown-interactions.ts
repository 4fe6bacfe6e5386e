/*
 * Turns clicks inside a rendered text into actions, with one listener on the container instead of
 * one on every button. The nearest element with `data-md-action` names an entry of `actions`,
 * whose handler gets the button, container, context and event together as a `Press`. Whether a
 * table menu is open is kept in the DOM alone, as the class `hidden` and `aria-expanded`, so
 * blocks can be replaced without leaving stale state here. Whoever attaches this must call the
 * returned function before attaching again: with two listeners, one press would open a menu and
 * close it at once.
 */
import { translateNow } from '../i18n/translate-now'
import { saveFile } from '../runtime/files/save-file'
import { copyText } from '../ui/copy-text'
import { toast } from '../ui/toast'
import { registerMarkdownCopyHandlers } from './copy-selection'
import { copyMark, setButtonLabel, setMarkdownIcon } from './decorate-buttons'
import type { MarkdownDecorationContext, MarkdownLabels } from './decoration-context'
import { getDiagramViewportController } from './diagrams/diagram-viewport'
import { markdownTableText, type TableFormat } from './tables/markdown-tables'

/** How long a button says that it has copied. */
const feedbackTime = 2_000

/** Handles the buttons of a rendered text, and copying out of it. Answers what undoes it. */
export function attachMarkdownInteractions(container: HTMLElement, context: MarkdownDecorationContext): () => void {
  const unregister = registerMarkdownCopyHandlers(container.ownerDocument, context.getCopyFormat)
  function handleClick(event: MouseEvent): void {
    const button = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-md-action]') : null
    // `closest` also climbs past the container, so a button further out has to be ruled out. A
    // click that hits no action closes whatever menu is open.
    if (!button || !container.contains(button)) return closeMenus(container)
    const action = button.getAttribute('data-md-action') ?? ''
    // Own keys only: a name like "toString" would otherwise find a function that every object
    // inherits. Unknown names do nothing.
    if (Object.hasOwn(actions, action)) actions[action]?.({ button, container, context, event })
  }
  // One signal removes all three listeners, so a listener added here needs it too.
  const listening = new AbortController()
  const { signal } = listening
  container.addEventListener('click', handleClick, { signal })
  container.addEventListener('keydown', closeMenuByKey, { signal })
  container.addEventListener('focusout', closeLeftMenu, { signal })
  return () => {
    unregister()
    listening.abort()
  }
}

type Press = { button: HTMLElement; container: HTMLElement; context: MarkdownDecorationContext; event: MouseEvent }

const actions: Record<string, (press: Press) => void> = {
  'copy-code': copyCode,
  'toggle-code-wrap': ({ context, event }) => {
    event.preventDefault()
    context.onToggleCodeBlockLineWrap()
  },

  'toggle-table-wrap': ({ container, context, event }) => {
    event.preventDefault()
    closeMenus(container)
    context.onToggleTableCellWrap()
  },
  'table-copy-toggle': toggleMenu,
  'table-download-toggle': toggleMenu,
  'table-copy-csv': (press) => copyTable(press, 'csv'),
  'table-copy-tsv': (press) => copyTable(press, 'tsv'),
  'table-copy-markdown': (press) => copyTable(press, 'markdown'),
  'table-download-csv': (press) => downloadTable(press, 'csv'),
  'table-download-markdown': (press) => downloadTable(press, 'markdown'),

  'mermaid-copy': ({ button, context: { labels } }) => {
    const source = button.getAttribute('data-md-source')
    if (source) void copyText(source).then((isCopied) => isCopied && showCopied(button, labels, labels.copyDiagram))
  },
  'mermaid-zoom-in': (press) => controlDiagram(press, 'zoomIn'),
  'mermaid-zoom-out': (press) => controlDiagram(press, 'zoomOut'),
  'mermaid-fit': (press) => controlDiagram(press, 'fit'),
  'mermaid-download': ({ button }) => {
    const drawing = diagramAround(button)?.querySelector('[data-markdown="mermaid"]')
    // With `||`, an empty attribute also falls back to the markup that is shown.
    const svg = drawing?.getAttribute('data-md-original-svg') || drawing?.innerHTML
    if (svg) downloadText(svg, 'diagram.svg', 'image/svg+xml;charset=utf-8')
  },

  'preview-loopback': ({ button, context, event }) => {
    event.preventDefault()
    const url = button.getAttribute('data-md-url')
    if (url) context.onPreviewLoopback?.(url)
  },
}

// ---- code

async function copyCode({ button, context: { labels } }: Press): Promise<void> {
  const code = button.closest('[data-component="markdown-code"]')?.querySelector('code')?.textContent
  if (!code) return
  // Set before the copying is awaited: a view that is disposed meanwhile finds the mark and does
  // not keep these elements for later.
  button.setAttribute(copyMark, '')
  if (await copyText(code)) showCopied(button, labels, labels.copy)
  else button.removeAttribute(copyMark)
}

/**
 * The running timer of each button. Held weakly, so a button that was replaced can be collected.
 */
const endings = new WeakMap<Element, number>()

/** The button says so for a while and is then itself again. */
function showCopied(button: HTMLElement, { copied }: MarkdownLabels, label: string): void {
  show(copied, 'check')
  button.setAttribute(copyMark, '')
  // A second press starts the time anew: pressed at 0 and at 1500 ms, the button changes back at
  // 3500 ms, not at 2000.
  window.clearTimeout(endings.get(button))
  const end = () => {
    show(label, 'copy')
    button.removeAttribute(copyMark)
  }
  endings.set(button, window.setTimeout(end, feedbackTime))

  function show(text: string, icon: 'check' | 'copy'): void {
    setButtonLabel(button, text)
    const svg = button.querySelector('svg')
    if (svg) setMarkdownIcon(svg, icon)
  }
}

// ---- tables

const openMenu = '[data-md-menu]:not(.hidden)'

/** The button of a menu stands right before it, and gets the focus back that would go with the menu. */
function showMenu(menu: Element, isShown: boolean): void {
  const toggle = menu.previousElementSibling as HTMLElement
  // Has to happen before the menu is hidden, while the focus is still in it. The `focusout` this
  // causes names the toggle as its new target, which is in the same group, so `closeLeftMenu`
  // leaves it alone.
  if (!isShown && menu.contains(document.activeElement)) toggle.focus({ preventScroll: true })
  toggle.setAttribute('aria-expanded', String(isShown))
  menu.classList.toggle('hidden', !isShown)
  // Without the mark the menu is measured in its usual place below. If its end is hidden there, it
  // is tried above, and goes back below when that is no better.
  menu.removeAttribute(aboveMark)
  if (!isShown || isEndInSight(menu)) return
  menu.setAttribute(aboveMark, '')
  if (!isEndInSight(menu)) menu.removeAttribute(aboveMark)
}

/** For a menu that would open behind the composer, or out of the window. */
const aboveMark = 'data-md-above'

/**
 * Probes the middle of the menu one pixel inside its top and bottom edge. A menu from 500 to 620
 * in a window 600 high is probed at 501 and 619: the second point lies outside, `elementFromPoint`
 * gives null, and the answer is false. Something covering either point has the same effect.
 */
function isEndInSight(menu: Element): boolean {
  const { left, width, top, bottom } = menu.getBoundingClientRect()
  return [top + 1, bottom - 1].every((y) => menu.contains(document.elementFromPoint(left + width / 2, y)))
}

function closeMenus(container: Element): void {
  for (const menu of container.querySelectorAll(openMenu)) showMenu(menu, false)
}

/** A menu together with its button. */
function menuGroupAround(target: EventTarget | null): Element | null {
  return target instanceof Element ? target.closest('[data-markdown="table-menu"]') : null
}

/**
 * With no open menu around the focus, Escape passes untouched to whoever else listens. Otherwise
 * it is used up here, so that it closes nothing further out as well.
 */
function closeMenuByKey(event: KeyboardEvent): void {
  const menu = event.key === 'Escape' && menuGroupAround(event.target)?.querySelector(openMenu)
  if (!menu) return
  event.preventDefault()
  event.stopPropagation()
  showMenu(menu, false)
}

/** Some browsers focus no button that is clicked, so the pointer above the menu counts as staying. */
function closeLeftMenu({ target, relatedTarget }: FocusEvent): void {
  const group = menuGroupAround(target)
  // When the focus goes nowhere, `relatedTarget` is null and the group counts as left.
  if (group && group !== menuGroupAround(relatedTarget) && !group.querySelector(`${openMenu}:hover`)) closeMenus(group)
}

function toggleMenu({ button, container, event }: Press): void {
  event.preventDefault()
  const menu = button.nextElementSibling
  // Read before `closeMenus`, which hides this menu too. Read afterwards, a press on an open menu
  // would open it again.
  const opens = menu?.classList.contains('hidden')
  closeMenus(container)
  if (menu && opens) showMenu(menu, true)
}

function copyTable({ button, container, context: { labels } }: Press, format: TableFormat): void {
  const table = tableAround(button)
  // The pressed entry vanishes with its menu, so the group's first button, the toggle, says that
  // the table was copied.
  const toggle = menuGroupAround(button)?.querySelector('button')
  closeMenus(container)
  if (!table || !toggle) return
  void copyText(markdownTableText(table, format)).then((isCopied) => isCopied && showCopied(toggle, labels, labels.copyTable))
}

function downloadTable({ button, container }: Press, format: 'csv' | 'markdown'): void {
  const table = tableAround(button)
  const [name, type] = format === 'csv' ? ['table.csv', 'text/csv'] : ['table.md', 'text/markdown']
  if (table) downloadText(markdownTableText(table, format), name, type)
  closeMenus(container)
}

function tableAround(button: Element): HTMLTableElement | null {
  return button.closest('[data-markdown="table-wrapper"]')?.querySelector('table') ?? null
}

// ---- diagrams

function diagramAround(button: Element): HTMLElement | null {
  return button.closest<HTMLElement>('[data-markdown="mermaid-block"]')
}

function controlDiagram({ button, event }: Press, control: 'zoomIn' | 'zoomOut' | 'fit'): void {
  event.preventDefault()
  const block = diagramAround(button)
  if (block) getDiagramViewportController(block)?.[control]()
}

/**
 * Callers don't wait for the saving; a failure shows up as a toast.
 */
function downloadText(text: string, filename: string, type: string): void {
  saveFile(new Blob([text], { type }), filename).catch((error: unknown) => toast.failure(translateNow('common.toast.fileNotSaved'), error))
}
