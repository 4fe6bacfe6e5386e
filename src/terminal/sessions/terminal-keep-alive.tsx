import { useEffect } from 'react'
import { touchTerminals } from './terminal-calls'

const interval = 60 * 60_000

/** What somebody left running is theirs for as long as a window is open, whichever folders that shows. */
export function TerminalKeepAlive({ enabled }: { enabled: boolean }) {
  useEffect(() => {
    if (!enabled) return
    const timer = setInterval(() => touchTerminals().catch(() => {}), interval)
    return () => clearInterval(timer)
  }, [enabled])
  return null
}
