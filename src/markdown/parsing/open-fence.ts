// A code block that grows while an answer is written: on the page its final lines stay as they are, and each update handles only
// what follows them.

/** What turns a painted block into a newer one: its first lines stay, `html` is all that follows them. */
export type FencePatch = {
  /** How many lines the painted block must have. */
  expectLines: number
  keepLines: number
  html: string
}

/** Answers false, and changes nothing, when the element isn't as it was painted. */
export function patchHighlightedFence(element: Element, { expectLines, keepLines, html }: FencePatch): boolean {
  const [pre, another] = element.querySelectorAll('pre')
  const code = pre?.firstElementChild
  if (!pre || another || code?.localName !== 'code' || code !== pre.lastElementChild) return false
  // Every line is an element, and between two of them stands one text.
  if (code.childElementCount !== expectLines || code.childNodes.length !== 2 * expectLines - 1) return false
  const firstChanged = code.children[keepLines]
  if (!firstChanged) return false
  while (firstChanged.nextSibling) firstChanged.nextSibling.remove()
  firstChanged.remove()
  code.insertAdjacentHTML('beforeend', html)
  trimTrailingEmptyLine(code)
  return true
}

/** Code that ends in a line feed has one more line, which must hold nothing at all. */
export function trimTrailingEmptyLine(code: Element): void {
  const last = code.lastElementChild
  if (!last || last === code.firstElementChild || !last.classList.contains('line')) return
  if (last.hasChildNodes() && last.textContent === '') last.replaceChildren()
}
