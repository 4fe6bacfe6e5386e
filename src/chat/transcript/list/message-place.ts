import { findTellingRange } from '../../search/text-ranges'
import type { MessageMatch } from '../reveal-message'
import { findTextElement } from '../scroll/place-marks'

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

/**
 * Which element, the message's or the match's own, has to lie how far below the top of the view. Opens and scrolls what hides the
 * match inside the message.
 */
export function uncoverMatch(element: Element, { offsetTop, match }: ViewportAnchor, viewHeight: number): [Element, number] {
  const range = match && findTellingRange(element, match.terms)
  if (!range) return [element, offsetTop]
  for (let box = range.startContainer.parentElement; box && box !== element; box = box.parentElement) {
    if (box instanceof HTMLDetailsElement) box.open = true
    const { overflowX, overflowY } = getComputedStyle(box)
    const [own, found] = [box.getBoundingClientRect(), range.getBoundingClientRect()]
    const [isBeside, isBeyond] = [found.left < own.left || found.right > own.right, found.top < own.top || found.bottom > own.bottom]
    if (isBeside && /auto|scroll/.test(overflowX)) box.scrollLeft += found.left - own.left - own.width / 2
    if (isBeyond && /auto|scroll/.test(overflowY)) box.scrollTop += found.top - own.top - own.height / 2
  }
  const depthIn = (outer: Element) => range.getBoundingClientRect().top - outer.getBoundingClientRect().top
  if (offsetTop + depthIn(element) <= lowestMatchLine * viewHeight) return [element, offsetTop]
  // Above it diagrams may still be drawn, which would push it away from the message's top.
  const text = findTextElement(range, element)
  return [text, matchLine * viewHeight - depthIn(text)]
}
