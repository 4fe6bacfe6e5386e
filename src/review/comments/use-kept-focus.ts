import { type FocusEvent, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { operatingSystem } from '../../runtime/platform'
import { isOnScrollbar } from '../../ui/keep-focus'

/** In milliseconds. */
const pressTime = 100

/**
 * Gives the focus back to a field that has lost it only because it was taken out of the page for a while: the lines around it were
 * drawn anew, or scrolled out of sight. `onGone`: it had the focus, and is not coming back.
 */
export function useKeptFocus(ref: RefObject<HTMLElement | null>, onGone: () => void) {
  const field = useRef<HTMLElement | null>(null)
  const lastPress = useRef(-Infinity)
  const tellGone = useEffectEvent(onGone)
  const comeBack = () => {
    if (!document.hasFocus() || document.activeElement !== document.body) return
    if (!ref.current || ref.current.getClientRects().length === 0) return
    // Firefox and Safari haven't told it of the loss, and its editor would leave the caret where they put it: at the start.
    field.current?.dispatchEvent(new FocusEvent('blur'))
    field.current?.focus({ preventScroll: true })
  }

  const noticeRemoval = useEffectEvent((changes: MutationRecord[]) => {
    if (!changes.some(({ removedNodes }) => [...removedNodes].some((node) => node.contains(field.current)))) return
    // Mostly it is back by then, and the next key must not find it without the focus.
    comeBack()
    requestAnimationFrame(comeBack)
  })
  const noticeDrawing = useEffectEvent(comeBack)
  useEffect(() => {
    const notePress = (event: PointerEvent) => {
      if (isOnScrollbar(event)) return
      lastPress.current = performance.now()
      // Somebody has turned to something else meanwhile.
      if (document.activeElement === document.body) field.current = null
    }
    document.addEventListener('pointerdown', notePress, { capture: true })
    // In Firefox and Safari a field that is taken out of the page loses the focus without a word.
    const removals = new MutationObserver((changes) => field.current && noticeRemoval(changes))
    removals.observe(document.body, { childList: true, subtree: true })
    const drawings = new ResizeObserver(() => noticeDrawing())
    if (ref.current) drawings.observe(ref.current)
    return () => {
      document.removeEventListener('pointerdown', notePress, { capture: true })
      removals.disconnect()
      drawings.disconnect()
    }
  }, [ref])
  // Before what takes its place is drawn.
  useLayoutEffect(() => () => void (field.current && tellGone()), [])

  return {
    onFocus: ({ target }: FocusEvent<HTMLElement>) => void (field.current = target),
    onBlur({ relatedTarget }: FocusEvent) {
      // Nobody has pressed anything, and nothing else has the focus: the field itself was moved. Of that Safari doesn't tell, but the
      // key that puts an iPhone's keyboard away looks like it.
      if (relatedTarget || performance.now() - lastPress.current < pressTime || operatingSystem() === 'ios') field.current = null
      else requestAnimationFrame(comeBack)
    },
  }
}
