let observer: ResizeObserver | null = null

/** Code whose lines go on beyond its frame gets in reach of the keyboard; some browsers see to that by themselves, others don't. */
export function followScrollingCode(content: Element): void {
  for (const code of content.querySelectorAll('[data-md-code-body] > pre')) {
    observer ??= new ResizeObserver(markScrolling)
    // A new version of the text takes the mark away, also where the size stays.
    observer.unobserve(code)
    // As wide as its longest line, it changes with the frame and with the code.
    observer.observe(code)
  }
}

/** All widths are read before the first element changes. */
function markScrolling(entries: ResizeObserverEntry[]): void {
  const bodies = entries.flatMap(({ target: { parentElement } }) => parentElement ?? [])
  const scrolling = new Set(bodies.filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth))
  for (const body of bodies) {
    if (scrolling.has(body)) body.setAttribute('tabindex', '0')
    else body.removeAttribute('tabindex')
  }
}
