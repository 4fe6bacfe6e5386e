import type { Marked } from 'marked'
import { escapeHtml } from './escape-html'
import { hasFormulas, isTypesetterLoaded, loadTypesetter, typesetFormulas } from '../formulas'
import { continueGrowingCode, type FencedCode, highlightGrowingCode, type PaintedCode, readFence, wasGrowing } from '../code/growing-fence'
import { HighlightResultCache } from '../code/highlight-cache'
import { hasPlainCode, highlightCodeBlocksInHtml } from '../code/highlight-code-blocks'
import { createMarkdownParser, type ImageMode, type RawHtmlMode } from './markdown-parser'
import type { FencePatch } from './open-fence'
import { type MarkdownBlockPlan, planMarkdownBlocks } from '../plan-blocks'
import { sanitizeMarkdownHtml } from './sanitize'
import type { MarkdownSegment } from './segment-markdown'
import { digestKey, digestText } from '../text-digest'

// From markdown to markup, block by block. Text comes at once; the colours of code and typeset formulas follow.

export type MarkdownRenderOptions = { streaming: boolean; imageMode: ImageMode; rawHtml: RawHtmlMode }

type BlockOptions = Omit<MarkdownRenderOptions, 'streaming'>

export type RenderedMarkdownBlock = {
  /** Blocks with the same id have the same markup. */
  id: string
  readonly html: string
  hasDiagram: boolean
  /** How a block that was painted under an earlier id becomes this one, or null when that isn't known. */
  patchFrom?(earlierId: string): FencePatch | null
}

/** A link to a file, or to a place in the text. */
const ownLink = /<a href="(?![a-z][a-z\d+.-]*:)[^"]*"[^>]*>(.*?)<\/a>/gis

/** A picture in a file. Of some addresses the sanitiser leaves nothing. */
const ownPicture = /<img (?!src="(?:https?|data):)[^>]*?alt="([^"]*)"[^>]*>/gi

/** Not the one behind a block. Word processors take those in a text for blanks, whatever its style says. */
const typedLineEnd = /(?<=[^>]|<\/(?:a|code|del|em|span|strong)>)\n/g

/**
 * The whole text in one go, for the clipboard. Where it is pasted, links to files would lead to the address of this application, and
 * their pictures would be looked for there: words are left of both.
 */
export function renderMarkdownSync(text: string, rawHtml: RawHtmlMode = 'escape'): string {
  const html = parseSafely(text, 'inline', rawHtml).replace(ownLink, '$1').replace(ownPicture, '$1')
  if (rawHtml !== 'typed') return html
  return html.replace(/<(?:p|span)(?=>)/g, '$& style="white-space: pre-wrap"').replace(typedLineEnd, '<br>')
}

/** What can be shown without waiting. */
export function renderMarkdownNow(text: string, options: MarkdownRenderOptions): RenderedMarkdownBlock[] {
  return planBlocks(text, options).map((plan) => {
    const known = findKnownBlock(plan, options)
    if (known) return known
    const fence = findGrowingFence(plan)
    return fence ? renderPlainFence(plan, options, fence) : renderPlainBlock(plan, options)
  })
}

/** With coloured code and typeset formulas. */
export async function renderMarkdownBlocks(text: string, options: MarkdownRenderOptions): Promise<RenderedMarkdownBlock[]> {
  const blocks: RenderedMarkdownBlock[] = []
  // Only these are waited for: a long answer that grows has thousands of the others.
  const unknown: Promise<unknown>[] = []
  planBlocks(text, options).forEach((plan, index) => {
    const known = findKnownBlock(plan, options)
    if (known) blocks[index] = known
    else unknown.push(renderBlock(plan, options).then((block) => (blocks[index] = block)))
  })
  await Promise.all(unknown)
  return blocks
}

/** The blocks of a settled text as `renderMarkdownBlocks` would answer them, when all of them were finished before. */
export function findFinishedBlocks(text: string, options: BlockOptions): RenderedMarkdownBlock[] | null {
  const blocks: RenderedMarkdownBlock[] = []
  for (const plan of planBlocks(text, { ...options, streaming: false })) {
    const block = findKnownBlock(plan, options)
    if (!block) return null
    blocks.push(block)
  }
  return blocks
}

// ---- one block

/** By id, the blocks that were rendered last. */
const knownBlocks = new HighlightResultCache<RenderedMarkdownBlock>({ maxEntries: 10_000, maxBytes: 32 * 1024 * 1024 })

/** Behind the id of a block that still waits for something. */
const unfinished = '~'

/** A text that grows keeps its segments, so their ids needn't be worked out at each of its steps. */
const blocksOfSegments = new WeakMap<MarkdownSegment, BlockOptions & { block: RenderedMarkdownBlock }>()

function findKnownBlock(plan: MarkdownBlockPlan, options: BlockOptions): RenderedMarkdownBlock | undefined {
  const { imageMode, rawHtml } = options
  // With a link from elsewhere it is not the segment alone that counts.
  const segment = plan.mode === 'full' && plan.src === plan.raw ? plan.segment : undefined
  const held = segment && blocksOfSegments.get(segment)
  if (held?.imageMode === imageMode && held.rawHtml === rawHtml) return held.block
  const block = knownBlocks.get(blockId(plan, options))
  if (segment && block) blocksOfSegments.set(segment, { imageMode, rawHtml, block })
  return block
}

function renderBlock(plan: MarkdownBlockPlan, options: BlockOptions): Promise<RenderedMarkdownBlock> {
  const fence = findGrowingFence(plan)
  return fence ? renderGrowingFence(plan, options, fence) : finishBlock(plan, options, renderPlainBlock(plan, options))
}

function renderPlainBlock(plan: MarkdownBlockPlan, options: BlockOptions): RenderedMarkdownBlock {
  const id = blockId(plan, options)
  const known = knownBlocks.get(id + unfinished)
  if (known) return known
  if (plan.plainText) return createBlock(id, showAsWritten(plan.src))
  const parsed = parseSafely(plan.src, options.imageMode, options.rawHtml)
  const html = plan.mode === 'live' ? holdDiagrams(parsed) : parsed
  return keep(plan, createBlock(isFinished(html) ? id : id + unfinished, html))
}

async function finishBlock(plan: MarkdownBlockPlan, options: BlockOptions, block: RenderedMarkdownBlock): Promise<RenderedMarkdownBlock> {
  if (!block.id.endsWith(unfinished)) return block
  if (hasFormulas(block.html) && !isTypesetterLoaded()) await loadTypesetter()
  const html = await highlightCodeBlocksInHtml(typesetFormulas(block.html), plan.mode === 'live')
  if (isFinished(html)) return keep(plan, createBlock(blockId(plan, options), html))
  // Some of it could not be had. The length tells one such state from the next.
  return html === block.html ? block : createBlock(`${block.id}${html.length}${unfinished}`, html)
}

/** Keeps finished blocks. Those that still grow are not worth it. */
function keep(plan: MarkdownBlockPlan, block: RenderedMarkdownBlock, length = block.html.length): RenderedMarkdownBlock {
  if (plan.mode === 'full') knownBlocks.set(block.id, block, (block.id.length + length) * 2)
  return block
}

function createBlock(id: string, html: string): RenderedMarkdownBlock {
  return { id, html, hasDiagram: html.includes('language-mermaid') }
}

function isFinished(html: string): boolean {
  return !hasPlainCode(html) && (isTypesetterLoaded() || !hasFormulas(html))
}

function blockId(plan: MarkdownBlockPlan, { imageMode, rawHtml }: BlockOptions): string {
  const { segment, src, raw, mode } = plan
  const digest = segment && src === raw ? segment.fingerprint : digestText(src)
  // Diagrams are drawn when their block is complete.
  const isHeld = mode === 'live' && src.includes('mermaid')
  const state = isHeld ? 'h' : segment?.fence ? 'o' : ''
  return `${imageMode.slice(0, 2)}${rawHtml[0]}${state}${digestKey(digest)}`
}

/** A diagram that is being written is broken most of the time; until it is complete it shows as code. */
function holdDiagrams(html: string): string {
  return html.replaceAll('<pre><code class="language-mermaid">', '<pre data-md-lang="mermaid"><code>')
}

// ---- code that grows

/** A code block that is open, or was a moment ago. */
function findGrowingFence({ mode, segment, raw }: MarkdownBlockPlan): FencedCode | null {
  const fence = segment && readFence(raw)
  // A diagram that nobody writes on is drawn.
  if (!fence || (mode === 'full' && fence.language === 'mermaid')) return null
  return mode === 'live' || segment.fence || wasGrowing(fence) ? fence : null
}

async function renderGrowingFence(plan: MarkdownBlockPlan, options: BlockOptions, fence: FencedCode): Promise<RenderedMarkdownBlock> {
  if (!plan.highlight || fence.language === 'mermaid') return renderPlainFence(plan, options, fence)
  const id = blockId(plan, options)
  const painted = await highlightGrowingCode(fence, id)
  if (!painted) return renderPlainFence(plan, options, fence)
  // Closed code is what it will be.
  const isComplete = plan.mode === 'full' || !plan.segment?.fence
  return keep(isComplete ? { ...plan, mode: 'full' } : plan, nameBlock(id, painted), fence.code.length * 8)
}

function renderPlainFence(plan: MarkdownBlockPlan, options: BlockOptions, fence: FencedCode): RenderedMarkdownBlock {
  const id = `${blockId(plan, options)}p`
  return nameBlock(id, continueGrowingCode(fence, id, !plan.highlight || fence.language === 'mermaid'))
}

/** The markup of a block is joined only when somebody asks for it. */
function nameBlock(id: string, painted: PaintedCode): RenderedMarkdownBlock {
  return {
    id,
    hasDiagram: false,
    get html() {
      return painted.html
    },
    patchFrom: painted.patchFrom,
  }
}

// ---- the parser

const parsers = new Map<string, Marked>()

function parseSafely(text: string, imageMode: ImageMode, rawHtml: RawHtmlMode): string {
  const key = `${imageMode} ${rawHtml}`
  const parser = parsers.get(key) ?? createMarkdownParser(imageMode, rawHtml)
  parsers.set(key, parser)
  try {
    return typesetFormulas(sanitizeMarkdownHtml(parser.parse(text, { async: false }), imageMode))
  } catch {
    // Marks inside marks, a thousand deep, are more than the parser can take.
    return showAsWritten(text)
  }
}

function showAsWritten(text: string): string {
  return `<p>${escapeHtml(text).replaceAll('\n', '<br>')}</p>`
}

/** What was planned last: a settled text is asked for several times in a row. */
let lastPlanned: { text: string; rawHtml: RawHtmlMode; plans: MarkdownBlockPlan[] } | null = null

function planBlocks(written: string, { streaming, rawHtml }: MarkdownRenderOptions): MarkdownBlockPlan[] {
  const text = written.includes('\r') ? written.replace(/\r\n?/g, '\n') : written
  if (streaming) return planMarkdownBlocks(text, true, rawHtml)
  if (lastPlanned?.text !== text || lastPlanned.rawHtml !== rawHtml) {
    lastPlanned = { text, rawHtml, plans: planMarkdownBlocks(text, false, rawHtml) }
  }
  return lastPlanned.plans
}
