import { useEffect, useRef, useState } from 'react'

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
  const { text, isStreaming, throttleMs = 100, identityKey, allowTextReplacement = false } = options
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
    const wait = Object.is(lastEmit.current.identityKey, identityKey) ? lastEmit.current.at + throttleMs - Date.now() : 0
    if (wait <= 0) return emit()
    const timer = setTimeout(emit, Math.min(wait, throttleMs))
    return () => clearTimeout(timer)
  }, [isDue, text, identityKey, throttleMs])

  return isAtOnce ? text : shown.text
}
