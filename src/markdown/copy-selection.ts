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
  const pieces = splitByText(range)
  const text = pieces.flatMap((piece) => getMarkdownSelectionText(piece, format) ?? []).join('\n\n')
  if (text) return { text, html: pieces.map(writeHtml).join('') }
  // The markup of a tool's output has the window's colours: out of the dark look, nobody could read it on white paper.
  const words = findAround(range.commonAncestorContainer, '.mv-transcript-rows') && String(selection)
  return words ? { text: words, html: '' } : null
}

const renderedText = '[data-markdown-content]'
const codeLines = 'pre code[data-md-code-lines]'

/** Words of the window: on buttons, and for what the agent did while its output is closed. */
const labels = `button, .mv-static-tool-row:not([data-status='error']), [data-tool-card]:not(:has([aria-expanded='true']))`

/** What is marked of each text. Nothing when other words are marked as well: they would be lost. */
function splitByText(range: Range): Range[] {
  const { startContainer, startOffset, endContainer, endOffset, commonAncestorContainer: around } = range
  if (findAround(around, renderedText)) return [range]
  if (!(around instanceof Element) || marksOtherWords(range, around)) return []
  const texts = [...around.querySelectorAll(renderedText)].filter((text) => range.intersectsNode(text))
  return texts.map((text) => {
    const piece = new Range()
    piece.selectNodeContents(text)
    if (text.contains(startContainer)) piece.setStart(startContainer, startOffset)
    if (text.contains(endContainer)) piece.setEnd(endContainer, endOffset)
    return piece
  })
}

/** Such as a title above a text, or the output of a tool. */
function marksOtherWords(range: Range, around: Element): boolean {
  const { FILTER_ACCEPT, FILTER_REJECT, FILTER_SKIP, SHOW_ELEMENT, SHOW_TEXT } = NodeFilter
  const others = document.createTreeWalker(around, SHOW_ELEMENT | SHOW_TEXT, (node) => {
    if (node instanceof Element) return node.matches(`${renderedText}, ${labels}`) ? FILTER_REJECT : FILTER_SKIP
    const isMarked = /\S/.test(node.nodeValue ?? '') && range.intersectsNode(node)
    return isMarked && getComputedStyle(node.parentElement!).webkitUserSelect !== 'none' ? FILTER_ACCEPT : FILTER_SKIP
  })
  return others.nextNode() !== null
}

/** Not the page's own markup: that has buttons in it, and tables and lists only where all of them is selected. */
function writeHtml(range: Range): string {
  const markdown = getMarkdownSelectionText(range, 'markdown', true)
  const isTyped = findAround(range.startContainer, '[data-markdown-typed]') !== null
  return renderMarkdownSync(markdown ?? '', isTyped ? 'typed' : 'escape')
}

function findAround(node: Node, selector: string): Element | null {
  const element = node instanceof Element ? node : node.parentElement
  return element?.closest(selector) ?? null
}
