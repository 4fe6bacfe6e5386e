import { findTellingRange } from '../../search/text-ranges'
import type { MessageMatch } from '../reveal-message'

/** A message and how far its top is to lie below the top of the view. A match that would then be out of sight counts more. */
export type ViewportAnchor = { messageId: string; offsetTop: number; match?: MessageMatch }

/** In heights of the view: a match is brought up to the first line when it lies below the second. */
const [matchLine, lowestMatchLine] = [0.35, 0.6]

/** The message, or the thought of it that has the match. */
export function findMessageElement(node: HTMLElement, messageId: string, match?: MessageMatch): Element | null {
  const id = CSS.escape(messageId)
  const thoughts = match?.isInReasoning ? [...node.querySelectorAll(`[data-reasoning-message-id="${id}"]`)] : []
  const thought = thoughts.find((candidate) => findTellingRange(candidate, match?.terms ?? [])) ?? thoughts[0]
  return thought ?? node.querySelector(`[data-message-id="${id}"]`)
}

/** How far below the top of the view the message's element has to lie. Opens and scrolls what hides the match inside it. */
export function uncoverMatch(element: Element, { offsetTop, match }: ViewportAnchor, viewHeight: number): number {
  const range = match && findTellingRange(element, match.terms)
  if (!range) return offsetTop
  for (let box = range.startContainer.parentElement; box && box !== element; box = box.parentElement) {
    if (box instanceof HTMLDetailsElement) box.open = true
    const { overflowX, overflowY } = getComputedStyle(box)
    const [own, found] = [box.getBoundingClientRect(), range.getBoundingClientRect()]
    const [isBeside, isBeyond] = [found.left < own.left || found.right > own.right, found.top < own.top || found.bottom > own.bottom]
    if (isBeside && /auto|scroll/.test(overflowX)) box.scrollLeft += found.left - own.left - own.width / 2
    if (isBeyond && /auto|scroll/.test(overflowY)) box.scrollTop += found.top - own.top - own.height / 2
  }
  const depth = range.getBoundingClientRect().top - element.getBoundingClientRect().top
  return offsetTop + depth > lowestMatchLine * viewHeight ? matchLine * viewHeight - depth : offsetTop
}
