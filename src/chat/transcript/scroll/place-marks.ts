// Which elements stand for the reader's place.

/** `isCut`: its top lies above the view. */
export type MarkedElement = { element: Element; isCut: boolean }

/** The innermost element at the top of the view, then those that take its place should it go away. */
export function findPlaceMarks(parent: Element, view: { top: number; bottom: number }): MarkedElement[] {
  const marks: MarkedElement[] = []
  let found = 0
  for (let child = firstCandidate(parent, view.top); child && found < 2; child = child.nextElementSibling) {
    const { top, bottom, height } = child.getBoundingClientRect()
    if (height > 0 && (bottom <= view.top || top >= view.bottom)) continue
    const style = getComputedStyle(child)
    const inner = style.display === 'contents' ? findPlaceMarks(child, view) : []
    marks.push(...inner)
    if (inner.length > 0) found += 1
    if (height === 0 || !movesWithTheFlow(child, style)) continue
    const isCut = top < view.top
    if (isCut && !scrollsInside(child, style)) marks.push(...findPlaceMarks(child, view))
    marks.push({ element: child, isCut })
    found += 1
  }
  return marks
}

/** The innermost element around the start of the range that is moved by nothing but the view. */
export function findTextElement({ startContainer }: Range, message: Element): Element {
  let found: Element = startContainer.parentElement!
  for (let box: Element | null = found; box && box !== message; box = box.parentElement) {
    if (scrollsInside(box, getComputedStyle(box))) found = box
  }
  return found
}

export const shownPicture = '[data-morvalen-markdown-image-source]:has(img, video)'
/** Shown by its name so far. */
export const awaitedPicture = '[data-morvalen-markdown-image-source]:not(:has(img, video))'

/** How far down such pictures end in the upper half of the view, if there are any. */
export function findPictureEnd(parent: Element, view: { top: number; bottom: number }, pictures: string): number | undefined {
  const ends = [...parent.querySelectorAll(pictures)].map((picture) => picture.getBoundingClientRect().bottom)
  return ends.findLast((end) => end > view.top && end < (view.top + view.bottom) / 2)
}

/** A long answer has thousands of blocks, one below the other. */
function firstCandidate({ children }: Element, viewTop: number): Element | null {
  let [low, high] = [0, children.length]
  while (high - low > 16) {
    const middle = (low + high) >> 1
    const { bottom, height } = lastBoxOf(children[middle]!)
    if (height > 0 && bottom <= viewTop) low = middle
    else high = middle
  }
  return children[low] ?? null
}

/** The blocks of a rendered text have no boxes of their own. */
function lastBoxOf(element: Element): DOMRect {
  const last = getComputedStyle(element).display === 'contents' ? element.lastElementChild : null
  return (last ?? element).getBoundingClientRect()
}

function movesWithTheFlow(element: Element, { position, display, transform }: CSSStyleDeclaration): boolean {
  const isInFlow = position === 'static' || position === 'relative'
  return isInFlow && display !== 'inline' && transform === 'none' && !element.hasAttribute('data-turn-message-spacer')
}

function scrollsInside(element: Element, { overflowY }: CSSStyleDeclaration): boolean {
  return overflowY !== 'visible' && element.scrollHeight > element.clientHeight + 1
}
