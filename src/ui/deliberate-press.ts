import { type RefObject, useEffect, useState } from 'react'
import { flushSync } from 'react-dom'

// An answer runs commands, so it counts only when it was meant for this very request.

/** A press that comes sooner after a request appeared, or moved, was aimed at what stood there before. */
export const readingTime = 500

/** Whether the element has been in its place on screen long enough. That begins anew whenever it was away, and when `subject` changes. */
export function useIsArmed(ref: RefObject<HTMLElement | null>, subject?: unknown): boolean {
  const [armed, setArmed] = useState<{ subject: unknown } | null>(null)
  useEffect(() => {
    let timer: ReturnType<typeof setTimeout> | undefined
    let isInView = false
    const begin = () => {
      clearTimeout(timer)
      setArmed(null)
      if (isInView && !document.hidden) timer = setTimeout(() => setArmed({ subject }), readingTime)
    }
    const observer = new IntersectionObserver((entries) => {
      isInView = entries.at(-1)!.isIntersecting
      begin()
    })
    if (ref.current) observer.observe(ref.current)
    // What stands above the text moves when that grows or shrinks, and when a keyboard comes up or goes. No press may come
    // between the move and the next draw, with which the observer tells of it.
    const below = ref.current?.closest<HTMLElement>('[data-composer-panel], [data-writes-to]')?.offsetParent
    const around = [below, below?.closest('[data-composer-bound]')].filter((element) => element instanceof HTMLElement)
    const readHeights = () => around.map((element) => element.offsetHeight).join()
    let heights = readHeights()
    const noticeMove = () => {
      heights = readHeights()
      flushSync(begin)
    }
    const moves = new ResizeObserver(noticeMove)
    for (const element of around) moves.observe(element)
    const beforePress = () => heights !== readHeights() && noticeMove()
    window.addEventListener('pointerdown', beforePress, true)
    document.addEventListener('visibilitychange', begin)
    return () => {
      window.removeEventListener('pointerdown', beforePress, true)
      clearTimeout(timer)
      observer.disconnect()
      moves.disconnect()
      document.removeEventListener('visibilitychange', begin)
    }
  }, [ref, subject])
  return armed !== null && armed.subject === subject
}

/** Whether the end of a request has been in sight. `ref` is a mark behind it. */
export function useWasSeen(ref: RefObject<HTMLElement | null>): boolean | undefined {
  const [wasSeen, setSeen] = useState<boolean>()
  useEffect(() => {
    if (wasSeen || !ref.current) return undefined
    const observer = new IntersectionObserver((entries) => setSeen(entries.some(({ isIntersecting }) => isIntersecting)))
    observer.observe(ref.current)
    return () => observer.disconnect()
  }, [ref, wasSeen])
  return wasSeen
}

/** Until the key is let go its repetitions reach nobody: not the next request, and not the composer that gets the focus. */
export function swallowHeldKey(): void {
  const held = new AbortController()
  window.addEventListener(
    'keydown',
    (event) => {
      if (!event.repeat) return held.abort()
      event.preventDefault()
      event.stopImmediatePropagation()
    },
    { capture: true, signal: held.signal },
  )
}
