import { downloadBlob } from '../lib/download-blob'
import { copyTextToClipboard } from '../runtime/clipboard'
import { registerMarkdownCopyHandlers } from './copy-selection'
import { setButtonLabel, setMarkdownIcon } from './decorate-buttons'
import type { MarkdownDecorationContext, MarkdownLabels } from './decoration-context'
import { getDiagramViewportController } from './diagram-viewport'
import { markdownTableText, type TableFormat } from './markdown-tables'

/** How long a button says that it has copied. */
const feedbackTime = 2_000

/** Handles the buttons of a rendered text, and copying out of it. Answers what undoes it. */
export function attachMarkdownInteractions(container: HTMLElement, context: MarkdownDecorationContext): () => void {
  const unregister = registerMarkdownCopyHandlers(container.ownerDocument, context.getCopyFormat)
  function handleClick(event: MouseEvent): void {
    const button = event.target instanceof Element ? event.target.closest<HTMLElement>('[data-md-action]') : null
    if (!button || !container.contains(button)) return closeMenus(container)
    const action = button.getAttribute('data-md-action') ?? ''
    if (Object.hasOwn(actions, action)) actions[action]?.({ button, container, context, event })
  }
  container.addEventListener('click', handleClick)
  return () => {
    unregister()
    container.removeEventListener('click', handleClick)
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
    if (source) void copyTextToClipboard(source).then(({ ok }) => ok && showCopied(button, labels, labels.copyDiagram))
  },
  'mermaid-zoom-in': (press) => controlDiagram(press, 'zoomIn'),
  'mermaid-zoom-out': (press) => controlDiagram(press, 'zoomOut'),
  'mermaid-fit': (press) => controlDiagram(press, 'fit'),
  'mermaid-download': ({ button }) => {
    const drawing = diagramAround(button)?.querySelector('[data-markdown="mermaid"]')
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
  button.setAttribute('data-md-copy-pending', '')
  const { ok } = await copyTextToClipboard(code)
  button.removeAttribute('data-md-copy-pending')
  if (ok) showCopied(button, labels, labels.copy)
}

const endings = new WeakMap<Element, number>()

/** The button says so for a while and is then itself again. */
function showCopied(button: HTMLElement, { copied }: MarkdownLabels, label: string): void {
  show(copied, 'check')
  window.clearTimeout(endings.get(button))
  endings.set(button, window.setTimeout(() => show(label, 'copy'), feedbackTime))

  function show(text: string, icon: 'check' | 'copy'): void {
    setButtonLabel(button, text)
    const svg = button.querySelector('svg')
    if (svg) setMarkdownIcon(svg, icon)
  }
}

// ---- tables

function closeMenus(container: Element): void {
  for (const menu of container.querySelectorAll('[data-md-menu]')) menu.classList.add('hidden')
}

function toggleMenu({ button, container, event }: Press): void {
  event.preventDefault()
  const menu = button.parentElement?.querySelector(':scope > [data-md-menu]')
  const opens = menu?.classList.contains('hidden')
  closeMenus(container)
  if (opens) menu?.classList.remove('hidden')
}

function copyTable({ button, container }: Press, format: TableFormat): void {
  const table = tableAround(button)
  if (table) void copyTextToClipboard(markdownTableText(table, format))
  closeMenus(container)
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

function downloadText(text: string, filename: string, type: string): void {
  downloadBlob(new Blob([text], { type }), filename)
}
