import { useEffect } from 'react'
import { followActionFolders } from '../actions/action-folders'
import { touchTerminals } from './terminal-calls'

const interval = 60 * 60_000

/** What somebody left running is theirs for as long as a window is open, whichever folders that shows. */
export function TerminalKeepAlive() {
  useEffect(() => {
    const timer = setInterval(() => touchTerminals().catch(() => {}), interval)
    return () => clearInterval(timer)
  }, [])
  useEffect(followActionFolders, [])
  return null
}
