import type { MessageHit } from '../../shell/message-search'
import { matchNames, paintMatches } from '../../ui/text/text-matches'
import { findTextRanges, hitElements } from './text-ranges'

const flashName = 'mv-search-flash'
const flashTime = 2_500

const keyOfHit = ({ id, role }: MessageHit) => `${role === 'reasoning' ? 'r' : 'm'}:${id}`
const keyOfElement = ({ dataset }: HTMLElement) => (dataset.messageId ? `m:${dataset.messageId}` : `r:${dataset.reasoningMessageId}`)

/** Marks the terms in the hits, also in those that are drawn later. Answers how to stop. */
export function paintSearchHits(container: Element, terms: readonly string[], hits: readonly MessageHit[], current?: MessageHit) {
  const keys = new Set(hits.map(keyOfHit))
  let frame = 0
  const paint = () => {
    frame = 0
    const matches = { all: [] as Range[], current: [] as Range[] }
    for (const element of container.querySelectorAll<HTMLElement>(hitElements)) {
      const key = keyOfElement(element)
      if (!keys.has(key)) continue
      const marks = matches[current && key === keyOfHit(current) ? 'current' : 'all']
      for (const range of findTextRanges(element, terms)) marks.push(range)
    }
    paintMatches(container, matches)
  }
  const observer = new MutationObserver(() => (frame ||= requestAnimationFrame(paint)))
  observer.observe(container, { childList: true, subtree: true, characterData: true })
  paint()
  return () => {
    observer.disconnect()
    cancelAnimationFrame(frame)
    paintMatches(container, null)
  }
}

/** Marks the terms for a moment, unless the search bar does. Answers whether they can be seen: a line may be cut off before them. */
export function flashTerms(element: Element, terms: readonly string[]): boolean {
  const ranges = typeof Highlight === 'undefined' ? [] : findTextRanges(element, terms)
  if (ranges.length > 0 && !CSS.highlights.has(matchNames.current)) {
    const flash = new Highlight(...ranges)
    CSS.highlights.set(flashName, flash)
    setTimeout(() => flash.clear(), flashTime)
  }
  return ranges.some((range) => {
    return range.getBoundingClientRect().right < range.startContainer.parentElement!.getBoundingClientRect().right + 1
  })
}
