/*
 * Replaces mermaid sources with blocks that hold a drawing, a text form or the source itself,
 * together with a toolbar. A block whose diagram isn't ready carries a waiting mark and its
 * source; showDrawnDiagrams later finds it by these and builds it anew. Nothing else links a block
 * to its diagram, so the source in the attribute must stay exactly as it was given to
 * renderMermaid.
 */
import { createActionButton } from '../decorate-buttons'
import type { MarkdownDecorationContext, RenderedDiagram } from '../decoration-context'

/** Sources of diagrams become what they describe; one that can't be drawn shows as it was written. */
export function decorateDiagrams(container: Element, context: MarkdownDecorationContext): void {
  // The list from querySelectorAll is static, so replacing a pre during the loop skips none of the
  // others.
  for (const code of container.querySelectorAll('pre > code.language-mermaid')) {
    const source = (code.textContent ?? '').trimEnd()
    const diagram = context.renderMermaid(source)
    code.parentElement?.replaceWith(createDiagramBlock(source, diagram, context))
  }
}

/** Blocks that show their text until the diagram is drawn. */
export function findWaitingDiagrams(container: Element, source: string): Element[] {
  // The source is compared here and not in the selector, where its quotes and line breaks would
  // need escaping. Equal diagrams in one text are found together.
  return [...container.querySelectorAll(`[${waitingMark}]`)].filter((block) => block.getAttribute('data-md-source') === source)
}

export function showDrawnDiagrams(container: Element, source: string, context: MarkdownDecorationContext): void {
  for (const block of findWaitingDiagrams(container, source)) {
    // If renderMermaid still answers null, the new block is marked as waiting again and a later
    // call can find it.
    block.replaceWith(createDiagramBlock(source, context.renderMermaid(source), context))
  }
}

const waitingMark = 'data-mermaid-waiting'

function createDiagramBlock(source: string, drawn: RenderedDiagram | null, context: MarkdownDecorationContext): HTMLElement {
  // Null means not drawn yet, an empty object means no diagram. Both show the source, but null
  // alone sets the waiting mark below.
  const diagram = drawn ?? {}
  const block = createPart('mermaid-block')
  block.setAttribute('data-md-source', source)
  block.setAttribute('data-mermaid-render', diagram.svg ? 'svg' : 'ascii')
  block.toggleAttribute(waitingMark, drawn === null)
  const scroll = createPart('mermaid-scroll')
  const toolbar = createPart('mermaid-toolbar')
  toolbar.setAttribute('data-md-nocopy', 'true')
  if (diagram.svg) {
    scroll.append(createDrawing(diagram.svg))
    toolbar.append(...createDrawingButtons(source, context))
  } else {
    // An empty ascii text falls through to the source as well, so the block isn't left blank.
    const text = diagram.ascii || source
    const pre = createPart('mermaid-ascii', 'pre')
    pre.dir = 'ltr'
    pre.textContent = text
    scroll.append(pre)
    // Copies what is shown here, which may be the ascii form; beside a drawing the button copies
    // the source instead.
    toolbar.append(createCopyButton(text, context))
  }
  block.append(scroll, toolbar)
  return block
}

function createDrawing(svg: string): HTMLElement {
  const viewport = createPart('mermaid-viewport')
  const drawing = createPart('mermaid')
  // The markup as it was drawn, kept apart because zooming rewrites the viewBox and size of the
  // live svg.
  drawing.setAttribute('data-md-original-svg', svg)
  drawing.innerHTML = svg
  viewport.append(drawing)
  return viewport
}

function createDrawingButtons(source: string, context: MarkdownDecorationContext): HTMLElement[] {
  const { labels } = context
  const download = createActionButton('mermaid-download', labels.downloadDiagram, 'download')
  download.setAttribute('data-md-svg', '1')
  return [
    createActionButton('mermaid-zoom-in', labels.zoomInDiagram, 'zoomIn'),
    createActionButton('mermaid-zoom-out', labels.zoomOutDiagram, 'zoomOut'),
    createActionButton('mermaid-fit', labels.resetDiagramView, 'fit'),
    createCopyButton(source, context),
    download,
  ]
}

function createCopyButton(text: string, { labels }: MarkdownDecorationContext): HTMLElement {
  const copy = createActionButton('mermaid-copy', labels.copyDiagram, 'copy')
  copy.setAttribute('data-md-source', text)
  return copy
}

function createPart(name: string, tag: 'div' | 'pre' = 'div'): HTMLElement {
  const element = document.createElement(tag)
  element.setAttribute('data-markdown', name)
  return element
}
