import { isTextEntryTarget } from '../../../ui/text-entry'

export type ReaderIntents = {
  /** Any input at all. */
  onInput(): void
  /** The reader wants to see what came before. */
  onReadBack(): void
  /** The reader wants to go on, even where there is nothing further yet. */
  onReadOn(): void
  /** The reader scrolls something to the side, and the transcript with it by a hair. */
  onSwipeAside(): void
  onFocusMove(): void
  /** The reader is busy with this element: opens it, closes it or selects text in it. */
  onAttend(element: Element): void
  onJump(to: 'start' | 'end'): void
}

/** No finger moves quite level. */
const isAside = (across: number, down: number) => Math.abs(across) > 2 * Math.abs(down)

const disclosures = 'summary, [aria-expanded]'

/** Tells the first signs of reading, before the scroll position does. */
export function listenToReader(node: HTMLElement, intents: ReaderIntents, signal: AbortSignal): void {
  const passive = { passive: true, signal }
  for (const type of ['wheel', 'touchstart', 'pointerdown', 'keydown']) node.addEventListener(type, intents.onInput, passive)

  const read = (target: EventTarget | null, distance: number) => {
    if (distance === 0 || scrollsWithin(target, node, distance)) return
    if (distance < 0) intents.onReadBack()
    else intents.onReadOn()
  }
  node.addEventListener(
    'wheel',
    ({ target, deltaX, deltaY, ctrlKey }) => {
      if (ctrlKey) return
      if (Math.abs(deltaY) > Math.abs(deltaX)) read(target, deltaY)
      else if (isAside(deltaX, deltaY)) intents.onSwipeAside()
    },
    passive,
  )

  let finger: Touch | undefined
  node.addEventListener('touchstart', ({ touches }) => (finger = touches[0]), passive)
  node.addEventListener(
    'touchmove',
    ({ target, touches }) => {
      const [from, to] = [finger, touches[0]]
      finger = to
      if (!from || !to) return
      const [across, down] = [from.clientX - to.clientX, from.clientY - to.clientY]
      if (Math.abs(down) > Math.abs(across)) read(target, down)
      else if (isAside(across, down)) intents.onSwipeAside()
    },
    passive,
  )

  node.addEventListener('focusin', intents.onFocusMove, passive)
  node.addEventListener(
    'keydown',
    (event) => {
      const { key, target, shiftKey } = event
      if (event.defaultPrevented || isTextEntryTarget(target)) return
      if (key === 'ArrowUp' || key === 'PageUp' || (key === ' ' && shiftKey && target === node)) read(target, -1)
      // The browser would glide through all that lies between, to an end that is only estimated.
      if ((key === 'Home' || key === 'End') && target === node && !shiftKey) {
        event.preventDefault()
        intents.onJump(key === 'Home' ? 'start' : 'end')
      }
    },
    { signal },
  )

  node.addEventListener(
    'click',
    ({ target }) => {
      const control = target instanceof Element ? target.closest(disclosures) : null
      if (control) intents.onAttend(control)
    },
    { capture: true, signal },
  )
  document.addEventListener(
    'selectionchange',
    () => {
      const element = findSelectedElement(node)
      if (element) intents.onAttend(element)
    },
    { signal },
  )
}

/** Where the text begins that is selected inside the node. */
export function findSelectedElement(node: HTMLElement): Element | null {
  const selection = document.getSelection()
  const anchor = selection?.type === 'Range' ? selection.anchorNode : null
  if (!anchor || !node.contains(anchor)) return null
  return anchor instanceof Element ? anchor : anchor.parentElement
}

/** An element between the target and the node can still scroll that way itself. */
function scrollsWithin(target: EventTarget | null, node: HTMLElement, distance: number): boolean {
  for (let element = target instanceof Element ? target : null; element && element !== node; element = element.parentElement) {
    const room = distance < 0 ? element.scrollTop : element.scrollHeight - element.clientHeight - element.scrollTop
    if (room > 1 && /auto|scroll/.test(getComputedStyle(element).overflowY)) return true
  }
  return false
}
