import { useEffect, useState } from 'react'
import { afterPaint } from '../../../ui/after-paint'

/** In characters. So much more of a text is drawn at a time: nobody notices how long that takes. */
const step = 32_000
/** In milliseconds. Between two steps there is time for whatever the user does. */
const pause = 30

/** The beginning of a long text, which grows until all of it is there: drawn at once it would stop the window. */
export function useGrowingText(text: string): string {
  const [length, setLength] = useState(step)
  const isWhole = length >= text.length
  // What others add to it leaves the rest there: somebody may be reading at its end.
  if (isWhole && length < text.length + step) setLength(text.length + step)
  useEffect(() => {
    if (isWhole) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isWanted = true
    afterPaint(() => isWanted && (timer = setTimeout(() => setLength(length + step), pause)))
    return () => {
      isWanted = false
      clearTimeout(timer)
    }
  }, [isWhole, length])
  if (isWhole) return text
  // What follows an empty line is no part of what stands before it.
  return text.slice(0, text.lastIndexOf('\n\n', length) + 1 || length)
}
