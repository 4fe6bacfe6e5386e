import morphdom from 'morphdom'
import { findDifferences } from '../lib/text-changes'
import { copyMark } from './decorate-buttons'

export const enterClass = 'mv-md-block-enter'
export const enterDelay = '--mv-md-enter-delay'

/**
 * Makes the elements of a shown block those of its newer version. What is the same stays untouched, with whatever is selected,
 * opened or still appearing in it. `hasGrown`: the text has only become longer.
 */
export function morphBlock(shown: Element, next: Element, hasGrown: boolean): void {
  morphdom(shown, next, {
    childrenOnly: true,
    onBeforeElUpdated(from, to) {
      if (from.classList.contains(enterClass)) keepEntering(from, to)
      if (from.hasAttribute(copyMark)) keepCopied(from, to)
      if (isSameDisclosure(from, to)) to.toggleAttribute('open', from.hasAttribute('open'))
      if (from.isEqualNode(to)) return false
      if (!hasGrown && from.matches('ul, ol, blockquote, details, tbody, [data-md-code-lines]')) makeRoom(from, to)
      growTexts(from, to)
      return true
    },
  })
}

/** Elements are paired by their order: so that an item keeps its own, what is new before it must be there already. */
function makeRoom(shown: Element, next: Element): void {
  const textsIn = ({ childNodes }: Element) => Array.from(childNodes, ({ textContent }) => textContent ?? '')
  for (const { from, to, newFrom, newTo } of findDifferences(textsIn(shown), textsIn(next)).toReversed()) {
    const behind = shown.childNodes[to] ?? null
    const added = newTo - newFrom - (to - from)
    for (let index = newTo - added; index < newTo; index++) shown.insertBefore(next.childNodes[index]!.cloneNode(true), behind)
    for (let index = to - 1; index >= to + added; index--) shown.childNodes[index]!.remove()
  }
}

function keepEntering(from: HTMLElement, to: HTMLElement): void {
  to.classList.add(enterClass)
  const delay = from.style.getPropertyValue(enterDelay)
  if (delay) to.style.setProperty(enterDelay, delay)
}

/** The button says so for its time, also when the colours of its code arrive just then. */
function keepCopied(from: Element, to: Element): void {
  for (const name of [copyMark, 'title', 'aria-label']) to.setAttribute(name, from.getAttribute(name) ?? '')
  to.replaceChildren(...from.cloneNode(true).childNodes)
}

function isSameDisclosure(from: Element, to: Element): boolean {
  return from.matches('details[data-md-details]') && disclosureTitle(from) === disclosureTitle(to)
}

export function disclosureTitle(disclosure: Element): string {
  return disclosure.querySelector(':scope > summary')?.textContent ?? ''
}

/** A text that is replaced as a whole loses its selection; one that only gets longer, or changes in its middle, keeps it. */
function growTexts(from: Element, to: Element): void {
  from.childNodes.forEach((node, index) => {
    const next = to.childNodes[index]
    if (node instanceof Text && next instanceof Text && node.data !== next.data) replaceDifference(node, next.data)
  })
}

function replaceDifference(node: Text, next: string): void {
  const { data } = node
  const shorter = Math.min(data.length, next.length)
  let start = 0
  while (start < shorter && data[start] === next[start]) start += 1
  let end = 0
  while (end < shorter - start && data[data.length - 1 - end] === next[next.length - 1 - end]) end += 1
  node.replaceData(start, data.length - start - end, next.slice(start, next.length - end))
}
