import { findDifferences } from '../lib/text-changes'
import { afterPaint } from '../ui/after-paint'
import { isTyping } from '../ui/typing'
import { BlockList } from './block-list'
import { applyMarkdownCodeBlockWrapState } from './code/decorate-code'
import { followScrollingCode } from './code/scrolling-code'
import { copyMark } from './decorate-buttons'
import { decorateMarkdown } from './decorate-markdown'
import type { MarkdownDecorationContext } from './decoration-context'
import { findWaitingDiagrams, showDrawnDiagrams } from './diagrams/decorate-diagrams'
import { createDiagramViewportManager, type DiagramViewportManager, hasDiagramBlock } from './diagrams/diagram-viewport'
import { readDiagrams } from './diagrams/render-diagram'
import { markdownDomCache, type MarkdownDomCacheKey } from './dom-cache'
import { findFinishedBlocks, renderMarkdownBlocks, renderMarkdownNow, type RenderedMarkdownBlock } from './parsing/markdown-html'
import type { ImageMode, RawHtmlMode } from './parsing/markdown-parser'
import { applyMarkdownTableWrapState } from './tables/markdown-tables'
import { disclosureTitle, enterClass, enterDelay, morphBlock } from './morph-block'
import { patchHighlightedFence } from './parsing/open-fence'
import { createTableLayout, type TableLayout } from './tables/table-layout'
import { digestKey, digestText } from './text-digest'
import { rememberSelection } from './text-places'

export type MarkdownViewInput = {
  text: string
  /** Of an answer. */
  partId?: string
  streaming: boolean
  imageMode: ImageMode
  rawHtml: RawHtmlMode
  context: MarkdownDecorationContext
  /** Null: the elements are made anew each time the text is shown. */
  domCacheKey: MarkdownDomCacheKey | null
  /** Tables get their widths when no more rows will come. */
  tableLayoutSettled: boolean
}

/** In milliseconds: colours may take this long before a text that goes on shows without them. */
const patience = 120

/** Blocks that follow each other sooner than this just appear: each fade lays the page out twice, and so many would only flicker. */
const calmPace = 400

const signatureName = 'data-md-decoration'

/** What is selected in a text that leaves its place: it stays so when the text is drawn in another one at the same moment. */
let leaving: { partId: string; selectAgain(content: Element): void } | null = null

/**
 * Keeps the elements of one rendered text in step with it, and touches as few of them as possible: a block that says the same
 * stays as it is, code that grows is added to, and only what did change is replaced.
 */
export class MarkdownView {
  private input: MarkdownViewInput | null = null
  /** What the page shows. It may be further than a result that took long. */
  private shownText = ''
  /** As they were last reconciled. Of a long answer that grows, nearly all come again and need no look at their elements. */
  private shownBlocks: readonly RenderedMarkdownBlock[] = []
  private isRendering = false
  private isLate = false
  private isGone = false
  private grewAt = -Infinity
  /** The elements may be kept for later under this key. */
  private keepable: MarkdownDomCacheKey | null = null
  private diagrams: DiagramViewportManager | null = null
  private stopReadingDiagrams: (() => void) | null = null
  private readonly tables: TableLayout
  private readonly elements: BlockList

  constructor(private readonly content: HTMLElement) {
    this.elements = new BlockList(content)
    this.tables = createTableLayout(content, () => {
      const { context, tableLayoutSettled = false } = this.input ?? {}
      return { wrap: context?.tableCellWrap ?? true, isSettled: tableLayoutSettled }
    })
  }

  /** Before the browser paints: an empty place is filled at once, from what was kept or with what needs no waiting. */
  show(input: MarkdownViewInput): void {
    const previous = this.input
    this.input = input
    this.keepable = null
    if (previous?.context !== input.context) this.shownBlocks = []
    if (previous) this.applyWrapStates(previous.context, input.context)
    // Elements of an earlier view, which took its hold of the diagrams along.
    else this.refreshDiagrams()
    if (this.content.hasChildNodes() || !input.text) return
    this.fill(input)
    if (leaving && leaving.partId === input.partId) leaving.selectAgain(this.content)
  }

  private fill(input: MarkdownViewInput): void {
    if (this.restore(input)) return
    const blocks = renderMarkdownNow(input.text, input)
    this.elements.append(createBlocks(blocks, input.context))
    this.elements.markEnd(input.streaming)
    this.shownText = input.text
    if (blocks.some(({ hasDiagram }) => hasDiagram)) this.refreshDiagrams()
    if (input.tableLayoutSettled) this.tables.layOut('now')
  }

  /** After that: colours, and whatever changed in the text. */
  follow(): void {
    const { input } = this
    if (!input) return
    if (input.streaming) this.update(input)
    // Effects may run before the browser has painted what is there.
    else afterPaint(() => !this.isGone && this.input === input && this.update(input))
  }

  private update(input: MarkdownViewInput): void {
    if (!input.streaming && this.showsAllOf(findFinishedBlocks(input.text, input), input.context)) return this.settle(input, 'soon')
    if (this.isRendering) {
      if (this.isLate) this.showNow()
      return
    }
    void this.render()
  }

  dispose(): void {
    this.isGone = true
    const partId = this.input?.partId
    const selectAgain = rememberSelection(this.content)
    if (partId && selectAgain) {
      leaving = { partId, selectAgain }
      queueMicrotask(() => (leaving = null))
    }
    this.keep()
    this.tables.dispose()
    this.diagrams?.cleanup()
    this.stopReadingDiagrams?.()
  }

  // ---- rendering

  /** One text at a time. Those that come meanwhile don't make its result worthless: it shows, and the newest one is next. */
  private async render(): Promise<void> {
    this.isRendering = true
    try {
      for (let rendered: MarkdownViewInput | null = null; this.input && rendered !== this.input;) {
        rendered = this.input
        const blocks = await this.renderPatiently(rendered)
        if (this.isGone) return
        if (this.isStillWanted(rendered)) this.reconcile(blocks, rendered.text)
      }
    } finally {
      this.isRendering = false
    }
  }

  /** What is finished before the rest shows meanwhile. */
  private async renderPatiently(input: MarkdownViewInput): Promise<RenderedMarkdownBlock[]> {
    const timer = window.setInterval(() => {
      this.isLate = true
      this.showNow()
    }, patience)
    try {
      return await renderMarkdownBlocks(input.text, input)
    } finally {
      window.clearInterval(timer)
      this.isLate = false
    }
  }

  private showNow(): void {
    if (!this.isGone && this.input) this.reconcile(renderMarkdownNow(this.input.text, this.input), this.input.text)
  }

  private isStillWanted(rendered: MarkdownViewInput): boolean {
    const now = this.input
    if (!now || now === rendered) return now !== null
    if (this.shownText.length > rendered.text.length && this.shownText.startsWith(rendered.text)) return false
    const isSameKind = now.imageMode === rendered.imageMode && now.rawHtml === rendered.rawHtml
    return isSameKind && now.streaming && rendered.streaming && now.text.startsWith(rendered.text)
  }

  // ---- elements

  private reconcile(blocks: readonly RenderedMarkdownBlock[], text: string): void {
    const { content, elements, input } = this
    if (!input) return
    const hasGrown = text.startsWith(this.shownText)
    this.shownText = text
    if (input.streaming) elements.measureGroups()
    const hadTables = input.tableLayoutSettled && content.querySelector('[data-md-table-layout="fixed"]') !== null
    const disclosures = /<details/i.test(text) ? readDisclosures(content) : []
    if (!hasGrown) this.makeRoom(blocks, input.context)
    const counts = { entered: 0 }
    // What was written before somebody came to look is there at once.
    const fades = this.shownBlocks.length > 0 && performance.now() - this.grewAt > calmPace && !isTyping()
    if (blocks.length > elements.length) this.grewAt = performance.now()
    let touchesDiagrams = !hasGrown
    blocks.forEach((block, index) => {
      if (block === this.shownBlocks[index]) return
      const shown = elements.at(index)
      if (shown && isShown(shown, block, input.context)) return
      touchesDiagrams ||= block.hasDiagram || (shown !== undefined && hasDiagramBlock(shown))
      if (shown) updateBlock(shown, block, input.context, hasGrown)
      else elements.append([this.createEntering(block, input, fades && index > 0, counts)])
    })
    this.shownBlocks = blocks
    const surplus = elements.remove(blocks.length)
    if (touchesDiagrams || surplus.some(hasDiagramBlock)) this.refreshDiagrams()
    restoreDisclosures(content, disclosures)
    this.settle(input, hadTables ? 'now' : 'soon')
  }

  /** Blocks that are new before others get elements of their own, so that those keep theirs, with whatever is selected in them. */
  private makeRoom(blocks: readonly RenderedMarkdownBlock[], context: MarkdownDecorationContext): void {
    const { elements } = this
    this.shownBlocks = []
    // Too short for one alone to count as the same place: a line between sections stands in many.
    const nameOf = (id: string) => id.slice(3, 8)
    const shownNames = Array.from({ length: elements.length }, (_, index) => nameOf(elements.at(index)!.getAttribute('data-md-id')!))
    const names = blocks.map(({ id }) => nameOf(id))
    for (const { from, to, newFrom, newTo } of findDifferences(shownNames, names).toReversed()) {
      const added = newTo - newFrom - (to - from)
      if (added < 0) elements.remove(to + added, to)
      // What comes at the end is appended later.
      else if (to < elements.length) elements.insert(to, createBlocks(blocks.slice(newTo - added, newTo), context))
    }
  }

  /** What a growing text gains appears softly, one block after the other. */
  private createEntering(block: RenderedMarkdownBlock, input: MarkdownViewInput, fades: boolean, counts: { entered: number }): Element {
    const created = createBlock(block, input.context)
    if (!input.streaming || !fades) return created
    for (const element of created.children) {
      element.classList.add(enterClass)
      if (counts.entered > 0 && element instanceof HTMLElement) {
        element.style.setProperty(enterDelay, `${Math.min(counts.entered, 4) * 55}ms`)
      }
    }
    counts.entered += 1
    return created
  }

  private showsAllOf(blocks: RenderedMarkdownBlock[] | null, context: MarkdownDecorationContext): boolean {
    const { elements } = this
    return blocks?.length === elements.length && blocks.every((block, index) => isShown(elements.at(index), block, context))
  }

  private settle(input: MarkdownViewInput, tables: 'now' | 'soon'): void {
    this.elements.markEnd(input.streaming)
    this.keepable = input.domCacheKey
    if (input.tableLayoutSettled) this.tables.layOut(tables)
    if (!input.streaming) followScrollingCode(this.content)
  }

  private refreshDiagrams(): void {
    if (this.diagrams) return this.diagrams.refresh()
    if (!hasDiagramBlock(this.content)) return
    const { content } = this
    const diagrams = (this.diagrams = createDiagramViewportManager(content))
    this.stopReadingDiagrams = readDiagrams({
      isWaitingFor: (source) => findWaitingDiagrams(content, source).length > 0,
      showDrawn: (source) => {
        if (this.input) showDrawnDiagrams(content, source, this.input.context)
        diagrams.refresh()
      },
    })
  }

  /** In place: the button that was pressed keeps the focus. */
  private applyWrapStates(before: MarkdownDecorationContext, now: MarkdownDecorationContext): void {
    const { codeBlockLineWrap, tableCellWrap, labels } = now
    if (before.codeBlockLineWrap !== codeBlockLineWrap) applyMarkdownCodeBlockWrapState(this.content, codeBlockLineWrap, labels)
    if (before.tableCellWrap !== tableCellWrap) applyMarkdownTableWrapState(this.content, tableCellWrap, labels)
  }

  // ---- elements that are kept while nobody sees them

  private restore({ domCacheKey, context }: MarkdownViewInput): boolean {
    const fragment = domCacheKey && markdownDomCache.take(domCacheKey)
    if (!domCacheKey || !fragment) return false
    this.content.append(fragment)
    this.elements.readAgain()
    applyMarkdownCodeBlockWrapState(this.content, context.codeBlockLineWrap, context.labels)
    applyMarkdownTableWrapState(this.content, context.tableCellWrap, context.labels)
    this.keepable = domCacheKey
    return true
  }

  private keep(): void {
    const { content, keepable } = this
    if (!keepable || !content.hasChildNodes() || !canBeKept(content)) return
    for (const element of content.querySelectorAll<HTMLElement>(`.${enterClass}`)) {
      element.classList.remove(enterClass)
      element.style.removeProperty(enterDelay)
    }
    const fragment = document.createDocumentFragment()
    fragment.append(...content.childNodes)
    markdownDomCache.store({ ...keepable, fragment })
  }
}

/** Not while somebody is doing something with it. */
function canBeKept(content: Element): boolean {
  const isOwn = (node: Node) => node instanceof Element && node.matches('[data-md-id], [data-md-group]')
  if (hasDiagramBlock(content) || ![...content.childNodes].every(isOwn)) return false
  if (content.querySelector(`[${copyMark}], [data-md-menu]:not(.hidden)`)) return false
  const selection = content.ownerDocument.getSelection()
  return !selection || selection.isCollapsed || selection.rangeCount === 0 || !selection.getRangeAt(0).intersectsNode(content)
}

// ---- one block

/** All at once: one look for code, tables and links finds those of every block. */
function createBlocks(blocks: readonly RenderedMarkdownBlock[], context: MarkdownDecorationContext): Element[] {
  const holder = document.createElement('div')
  holder.innerHTML = blocks.map(({ html }) => `<div data-md-block="" style="display:contents">${html}</div>`).join('')
  decorateMarkdown(holder, context)
  blocks.forEach((block, index) => {
    const element = holder.children[index]
    if (element) nameBlock(element, block, context)
  })
  return [...holder.children]
}

function createBlock(block: RenderedMarkdownBlock, context: MarkdownDecorationContext): Element {
  return createBlocks([block], context)[0] ?? document.createElement('div')
}

function nameBlock(element: Element, block: RenderedMarkdownBlock, context: MarkdownDecorationContext): void {
  element.setAttribute('data-md-id', block.id)
  element.setAttribute(signatureName, signatureOf(block, context))
}

function isShown(element: Element | undefined, block: RenderedMarkdownBlock, context: MarkdownDecorationContext): boolean {
  return element?.getAttribute('data-md-id') === block.id && element.getAttribute(signatureName) === signatureOf(block, context)
}

function updateBlock(element: Element, block: RenderedMarkdownBlock, context: MarkdownDecorationContext, hasGrown: boolean): void {
  const shownId = element.getAttribute('data-md-id') ?? ''
  if (element.getAttribute(signatureName) === signatureOf(block, context)) {
    const patch = block.patchFrom?.(shownId)
    if (patch && patchHighlightedFence(element, patch)) return element.setAttribute('data-md-id', block.id)
  }
  const next = createBlock(block, context)
  if (shownId === block.id) element.replaceChildren(...next.childNodes)
  else morphBlock(element, next, hasGrown)
  nameBlock(element, block, context)
}

/** Differs when the same markup would be decorated otherwise. Wrapping is left out: it is changed in place. */
function signatureOf(block: RenderedMarkdownBlock, context: MarkdownDecorationContext): string {
  return block.hasDiagram ? `${signOfContext(context)} ${context.diagramLook}` : signOfContext(context)
}

const contextSigns = new WeakMap<MarkdownDecorationContext, string>()

function signOfContext(context: MarkdownDecorationContext): string {
  const known = contextSigns.get(context)
  if (known !== undefined) return known
  const { labels, onPreviewLoopback } = context
  const sign = digestKey(digestText(JSON.stringify([labels, onPreviewLoopback !== undefined])))
  contextSigns.set(context, sign)
  return sign
}

// ---- disclosures

type DisclosureState = { element: Element; title: string; isOpen: boolean }

function readDisclosures(content: Element): DisclosureState[] {
  return disclosuresIn(content).map((element) => ({ element, title: disclosureTitle(element), isOpen: element.hasAttribute('open') }))
}

/** What a person has opened or closed stays so, also where a block was made anew. */
function restoreDisclosures(content: Element, states: readonly DisclosureState[]): void {
  const lost = states.filter(({ element }) => !content.contains(element))
  if (lost.length === 0) return
  const kept = new Set(states.map(({ element }) => element))
  for (const element of disclosuresIn(content).filter((element) => !kept.has(element))) {
    const index = lost.findIndex(({ title }) => title === disclosureTitle(element))
    if (index >= 0) element.toggleAttribute('open', lost.splice(index, 1)[0]!.isOpen)
  }
}

function disclosuresIn(content: Element): Element[] {
  return [...content.getElementsByTagName('details')].filter((element) => element.hasAttribute('data-md-details'))
}
