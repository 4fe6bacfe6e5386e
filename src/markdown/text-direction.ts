const letters = { ltr: /(?![\u0590-\u08ff])\p{L}/u, rtl: /(?=[\u0590-\u08ff])\p{L}/u }

/**
 * A text in Hebrew or Arabic is full of foreign names, and often begins with one. So it runs from right to left from the first word
 * on at which most were its own: while it is written it turns once at most. Null without a word.
 */
export function directionOf(text: string): keyof typeof letters | null {
  let lead = 0
  for (const word of text.split(/\s+/)) {
    if (letters.rtl.test(word)) lead += 1
    else if (letters.ltr.test(word)) lead -= 1
    if (lead > 0) return 'rtl'
  }
  return letters.ltr.test(text) ? 'ltr' : null
}

/** Lists and tables run one way as a whole. Only what has no word of that direction keeps its own order in them, such as "C++". */
export function directTexts(container: Element): void {
  for (const whole of container.querySelectorAll('ul, ol, table')) {
    if (whole.parentElement?.closest('ul, ol, table')) continue
    const { textContent } = whole
    // Most need no closer look.
    const mayBeMixed = letters.rtl.test(textContent)
    const direction = directionOf(mayBeMixed ? readProse(whole) : textContent)
    if (!direction) continue
    whole.setAttribute('dir', direction)
    if (!mayBeMixed) continue
    for (const text of whole.querySelectorAll('li, p, th, td')) {
      if (letters[direction].test(readProse(text))) text.setAttribute('dir', direction)
    }
  }
}

/** Code runs from left to right in every language. */
function readProse(node: Node): string {
  if (node instanceof Element && node.matches('code, .katex, [data-md-math]')) return ''
  return node.hasChildNodes() ? Array.from(node.childNodes, readProse).join('') : (node.nodeValue ?? '')
}
