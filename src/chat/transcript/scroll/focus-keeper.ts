import { lastKeyPress } from '../../../ui/last-key'

const controls = 'a[href], button, input, textarea, select, summary, iframe, audio, video, [tabindex], [contenteditable="true"]'

type View = {
  /** The scroll position as it was before the browser brought into view what has the focus now. */
  top(): number
  scrollTo(top: number): void
}

/**
 * Only the user moves the focus, and the focus alone does not move the reader. What has it may go away. Then the line has it into
 * which that was folded, and the Tab key goes on from there; or else the transcript, so that the keys go on scrolling. Whoever
 * comes with the Tab key first gets there too, and from there to the first control in view: the browser would take them to the
 * other end of a long conversation.
 */
export function keepFocus(node: HTMLElement, view: View, signal: AbortSignal): void {
  let focused: Element | null = null
  let foldingLines: readonly HTMLElement[] = []
  const isGone = (element: Element) => !element.isConnected || element.closest('[inert]') !== null
  const isInView = (element: Element, scrolled = 0) => {
    const [own, frame] = [element.getBoundingClientRect(), node.getBoundingClientRect()]
    return own.bottom + scrolled > frame.top && own.top + scrolled < frame.bottom
  }

  const changes = new MutationObserver(() => {
    if (!focused || !isGone(focused)) return
    const { activeElement } = document
    const isLost = activeElement === focused || activeElement === document.body
    focused = null
    if (isLost) (foldingLines.find((line) => !isGone(line) && isInView(line)) ?? node).focus({ preventScroll: true })
  })
  changes.observe(node, { subtree: true, childList: true, attributeFilter: ['inert'] })
  signal.addEventListener('abort', () => changes.disconnect())

  node.addEventListener(
    'focusin',
    ({ target, relatedTarget }) => {
      focused = target instanceof Element && target !== node ? target : null
      foldingLines = focused ? findFoldingLines(node, focused) : []
      const comesFromOutside = !(relatedTarget instanceof Node && node.contains(relatedTarget))
      if (!focused || !comesFromOutside || lastKeyPress().key !== 'Tab' || lastKeyPress().age > 100) return
      if (isInView(focused, node.scrollTop - view.top())) return
      node.focus({ preventScroll: true })
      view.scrollTo(view.top())
    },
    { signal },
  )
  node.addEventListener(
    'focusout',
    () => {
      // What was removed is known by then, and keeps its claim.
      queueMicrotask(() => {
        if (focused && !isGone(focused) && document.activeElement !== focused) focused = null
      })
    },
    { signal },
  )

  node.addEventListener(
    'keydown',
    (event) => {
      const { key, target, shiftKey, ctrlKey, altKey, metaKey } = event
      if (key !== 'Tab' || target !== node || shiftKey || ctrlKey || altKey || metaKey || event.defaultPrevented) return
      const { top } = node.getBoundingClientRect()
      const next = Array.from(node.querySelectorAll<HTMLElement>(controls)).find((control) => {
        const isUsable = control.tabIndex >= 0 && !control.matches(':disabled') && !control.closest('[inert]')
        return isUsable && control.getBoundingClientRect().bottom > top && control.checkVisibility({ visibilityProperty: true })
      })
      if (!next) return
      event.preventDefault()
      next.focus()
    },
    { signal },
  )
}

/** The lines into which what is around the element can be folded, from the inside out. */
function findFoldingLines(node: HTMLElement, element: Element): HTMLElement[] {
  const lines: HTMLElement[] = []
  for (let around = element.parentElement; around && around !== node; around = around.parentElement) {
    const line = around.id && node.querySelector<HTMLElement>(`[aria-controls~="${CSS.escape(around.id)}"]`)
    if (line) lines.push(line)
  }
  return lines
}
