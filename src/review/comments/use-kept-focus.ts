import { type FocusEvent, type RefObject, useEffect, useEffectEvent, useLayoutEffect, useRef } from 'react'
import { operatingSystem } from '../../runtime/platform'

/** Views take some frames to draw the lines around a field anew when a file changes. */
const mostFrames = 30
/** In milliseconds. */
const pressTime = 100

/**
 * Gives the focus back to a field that has lost it only because it was taken out of the page for a moment. `onGone`: it had the
 * focus, and is not coming back.
 */
export function useKeptFocus(ref: RefObject<HTMLElement | null>, onGone: () => void) {
  const field = useRef<HTMLElement | null>(null)
  const lastPress = useRef(-Infinity)
  const tellGone = useEffectEvent(onGone)
  const comeBack = (frames = 0) => {
    if (!field.current || !document.hasFocus() || document.activeElement !== document.body) return
    if (ref.current && ref.current.getClientRects().length > 0) field.current.focus({ preventScroll: true })
    else if (frames < mostFrames) requestAnimationFrame(() => comeBack(frames + 1))
  }

  // Mostly it is back by then, and the next key must not find it without the focus.
  const noticeRemoval = useEffectEvent((changes: MutationRecord[]) => {
    if (changes.some(({ removedNodes }) => [...removedNodes].some((node) => node.contains(field.current)))) comeBack()
  })
  useEffect(() => {
    const notePress = () => void (lastPress.current = performance.now())
    document.addEventListener('pointerdown', notePress, { capture: true })
    // In Firefox and Safari a field that is taken out of the page loses the focus without a word.
    const removals = new MutationObserver((changes) => field.current && noticeRemoval(changes))
    removals.observe(document.body, { childList: true, subtree: true })
    return () => {
      document.removeEventListener('pointerdown', notePress, { capture: true })
      removals.disconnect()
    }
  }, [])
  // Before what takes its place is drawn.
  useLayoutEffect(() => () => void (field.current && tellGone()), [])

  return {
    onFocus: ({ target }: FocusEvent<HTMLElement>) => void (field.current = target),
    onBlur({ relatedTarget }: FocusEvent) {
      // Nobody has pressed anything, and nothing else has the focus: the field itself was moved. Of that Safari doesn't tell, but the
      // key that puts an iPhone's keyboard away looks like it.
      if (relatedTarget || performance.now() - lastPress.current < pressTime || operatingSystem() === 'ios') field.current = null
      else requestAnimationFrame(() => comeBack())
    },
  }
}
