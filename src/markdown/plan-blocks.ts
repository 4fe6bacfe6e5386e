import { completePartialText } from './parsing/complete-partial-text'
import { joinOpenHtml } from './parsing/join-open-html'
import type { RawHtmlMode } from './parsing/markdown-parser'
import {
  addUsedLinks,
  extendSegmentation,
  linksOf,
  type MarkdownSegment,
  type MarkdownSegmentation,
  segmentMarkdown,
  typedRules,
} from './parsing/segment-markdown'

export type MarkdownBlockPlan = {
  /** The block as it was written, and as it goes to the parser. */
  raw: string
  src: string
  /** `live`: the end of a text that is still being written. */
  mode: 'full' | 'live'
  /** Whether its code may be coloured. */
  highlight: boolean
  /** No parser could read the text; it shows as it is. */
  plainText?: true
  segment?: MarkdownSegment
  openFence?: true
}

/** A fence that grows beyond this goes on without colours. */
const longestHighlightedOpenFence = 5_000

export function planMarkdownBlocks(text: string, live: boolean, rawHtml: RawHtmlMode = 'escape'): MarkdownBlockPlan[] {
  const segmentation = live ? segmentGrowingText(text) : segmentMarkdown(text, 0, [], rawHtml === 'typed' ? typedRules : undefined)
  if (segmentation?.kind !== 'blocks') {
    if (segmentation?.plainText) return [{ ...planWhole(text, live), plainText: true }]
    return [live ? { ...planWhole(text, live), src: completePartialText(text) } : planWhole(text)]
  }
  const links = linksOf(segmentation.segments)
  const segments = rawHtml === 'sanitize' ? joinOpenHtml(text, segmentation.segments) : segmentation.segments
  return segments.map((segment, index) => {
    const raw = text.slice(segment.start, segment.end)
    if (live && index === segments.length - 1) return planLiveBlock(raw, segment, links)
    return { raw, src: addUsedLinks(raw, links), mode: 'full', highlight: true, segment }
  })
}

function planWhole(text: string, live = false): MarkdownBlockPlan {
  return { raw: text, src: text, mode: live ? 'live' : 'full', highlight: true }
}

function planLiveBlock(raw: string, segment: MarkdownSegment, links: ReadonlyMap<string, string>): MarkdownBlockPlan {
  if (!segment.fence) return { raw, src: addUsedLinks(completePartialText(raw), links), mode: 'live', highlight: true, segment }
  const highlight = segment.fence.lines + 1 <= longestHighlightedOpenFence
  return { raw, src: raw, mode: 'live', highlight, segment, openFence: true }
}

// ---- texts that grow

/** Of the texts last seen growing, the newest first: several answers may come in at once. */
let growingTexts: MarkdownSegmentation[] = []
const mostGrowingTexts = 8

function segmentGrowingText(text: string): MarkdownSegmentation | null {
  const known = growingTexts.find((earlier) => text.startsWith(earlier.text))
  if (known?.text === text) return known
  const segmentation = (known && extendSegmentation(known, text)) ?? segmentMarkdown(text)
  const others = growingTexts.filter((earlier) => earlier !== known)
  growingTexts = (segmentation ? [segmentation, ...others] : others).slice(0, mostGrowingTexts)
  return segmentation
}
