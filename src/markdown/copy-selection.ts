import { copyText } from '../ui/copy-text'
import type { CopyFormat } from './decoration-context'
import { renderMarkdownSync } from './parsing/markdown-html'
import { getMarkdownSelectionText } from './selection-to-markdown'

// Copying out of a rendered text gives the markdown it came from, not the page's loose words.

type CopyHandlers = { count: number; getCopyFormat: () => CopyFormat; remove(): void }

/** One set for each document, however many texts are in it. */
const handlers = new WeakMap<Document, CopyHandlers>()

/** The format is asked of whoever registered last. */
export function registerMarkdownCopyHandlers(owner: Document, getCopyFormat?: () => CopyFormat): () => void {
  const registered = handlers.get(owner) ?? install(owner)
  handlers.set(owner, registered)
  registered.count += 1
  if (getCopyFormat) registered.getCopyFormat = getCopyFormat
  return () => {
    registered.count -= 1
    if (registered.count > 0) return
    registered.remove()
    handlers.delete(owner)
  }
}

function install(owner: Document): CopyHandlers {
  const view = owner.defaultView
  const installed: CopyHandlers = {
    count: 0,
    getCopyFormat: () => 'markdown',
    remove() {
      owner.removeEventListener('copy', handleCopy, { capture: true })
      view?.removeEventListener('morvalen:copy', handleCopyCommand)
    },
  }
  function handleCopy(event: ClipboardEvent): void {
    const payload = event.clipboardData && readSelection(owner, installed.getCopyFormat())
    if (!event.clipboardData || !payload) return
    event.preventDefault()
    event.stopPropagation()
    event.clipboardData.setData('text/plain', payload.text)
    if (payload.html) event.clipboardData.setData('text/html', payload.html)
  }
  /** The application's own copy command, which copies by itself unless somebody cancels this. */
  function handleCopyCommand(event: Event): void {
    const payload = readSelection(owner, installed.getCopyFormat())
    if (!payload) return
    event.preventDefault()
    void copyText(payload.text)
  }
  owner.addEventListener('copy', handleCopy, { capture: true })
  view?.addEventListener('morvalen:copy', handleCopyCommand)
  return installed
}

function readSelection(owner: Document, format: CopyFormat): { text: string; html: string } | null {
  const selection = owner.getSelection()
  if (selection?.rangeCount !== 1 || selection.isCollapsed) return null
  const range = selection.getRangeAt(0)
  const code = findAround(range.startContainer, codeLines)
  if (code && code === findAround(range.endContainer, codeLines)) return { text: range.toString(), html: '' }
  const text = getMarkdownSelectionText(range, format)
  return text ? { text, html: writeHtml(range) } : null
}

/** Not the page's own markup: that has buttons in it, and tables and lists only where all of them is selected. */
function writeHtml(range: Range): string {
  const markdown = getMarkdownSelectionText(range, 'markdown', true)
  const isTyped = findAround(range.startContainer, '[data-markdown-typed]') !== null
  return renderMarkdownSync(markdown ?? '', isTyped ? 'typed' : 'escape')
}

const codeLines = 'pre code[data-md-code-lines]'

function findAround(node: Node, selector: string): Element | null {
  const element = node instanceof Element ? node : node.parentElement
  return element?.closest(selector) ?? null
}
