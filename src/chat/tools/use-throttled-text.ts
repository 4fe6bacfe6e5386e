import { useEffect, useRef, useState } from 'react'
import { isTyping, longestWaitForStep, onTypingStep } from '../../ui/typing'

type ThrottleOptions = {
  text: string
  isStreaming: boolean
  throttleMs?: number
  /** Another key is another text, which shows at once. */
  identityKey: unknown
  /** While it streams the text may also change what it has said already. */
  allowTextReplacement?: boolean
}

/** A text that streams in, at most once an interval and never without its end. */
export function useThrottledText(options: ThrottleOptions): string {
  const { text, isStreaming, throttleMs = 60, identityKey, allowTextReplacement = false } = options
  const [shown, setShown] = useState({ identityKey, text })
  const lastEmit = useRef({ identityKey, at: 0 })
  const isAtOnce = !isStreaming || !Object.is(shown.identityKey, identityKey)
  if (isAtOnce && (shown.text !== text || !Object.is(shown.identityKey, identityKey))) setShown({ identityKey, text })

  const isDue = !isAtOnce && text !== shown.text && (allowTextReplacement || text.startsWith(shown.text))
  useEffect(() => {
    if (!isDue) return undefined
    const emit = () => {
      lastEmit.current = { identityKey, at: Date.now() }
      setShown({ identityKey, text })
    }
    const shownAt = Object.is(lastEmit.current.identityKey, identityKey) ? lastEmit.current.at : 0
    const timeUntil = (interval: number) => Math.min(shownAt - Date.now(), 0) + Math.max(interval, throttleMs)
    const wait = timeUntil(isTyping() ? longestWaitForStep : 0)
    if (wait <= 0) return emit()
    const timer = setTimeout(emit, wait)
    const stopListening = onTypingStep(() => timeUntil(0) <= 0 && emit())
    return () => {
      clearTimeout(timer)
      stopListening()
    }
  }, [isDue, text, identityKey, throttleMs])

  return isAtOnce ? text : shown.text
}
