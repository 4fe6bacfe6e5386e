import { useEffect, useEffectEvent, useMemo, useRef, useSyncExternalStore } from 'react'
import type { TerminalMessage } from '../../contract/terminal'
import { usualSize } from '../sessions/terminal-calls'
import { terminalSocket, useTerminalConnection } from '../sessions/terminal-connection'
import { TerminalOutput } from '../sessions/terminal-output'
import { changeTab, type TerminalTab } from '../sessions/terminal-store'

type Size = { cols: number; rows: number }

/** Connects a view with the terminal of its tab, for as long as the view is seen. */
export function useTerminal(directory: string, { id: tabId, terminalId, status }: TerminalTab, isVisible: boolean) {
  // Another terminal begins with nothing.
  const output = useMemo(() => ({ of: terminalId, stream: new TerminalOutput() }), [terminalId]).stream
  const chunks = useSyncExternalStore(output.listen, output.getChunks)
  const size = useRef<Size>({ cols: 80, rows: 24 })
  /** What is typed before the shell is there. Null: it is. */
  const early = useRef<string | null>('')

  /** Two windows may show the same terminal. It has the size of the one that somebody uses. */
  const announceSize = () => {
    if (terminalId && isVisible && document.hasFocus()) terminalSocket().send({ t: 'resize', s: terminalId, ...size.current })
  }
  const write = (text: string) => {
    if (useTerminalConnection.getState().isLost) return
    if (early.current !== null) early.current += text
    else if (terminalId) terminalSocket().send({ t: 'write', s: terminalId, d: text, ...size.current })
  }

  const take = useEffectEvent((message: TerminalMessage) => {
    output.take(message)
    if (message.t === 'unknown') return changeTab(directory, tabId, { status: 'lost' })
    if (message.t === 'exit' || (message.t === 'snapshot' && message.status === 'exited')) {
      changeTab(directory, tabId, { status: 'exited', exitCode: message.exitCode })
    }
    if (message.t !== 'snapshot') return
    announceSize()
    const typed = early.current
    early.current = null
    if (typed) write(typed)
  })
  const isThere = terminalId !== null && !['new', 'starting', 'lost'].includes(status)
  useEffect(() => {
    if (isThere && isVisible) return terminalSocket().follow(terminalId, (message) => take(message))
  }, [terminalId, isThere, isVisible])
  // What was meant for a shell that did not come must not run in a later one.
  useEffect(() => void (early.current = terminalId === null ? '' : (early.current ?? '')), [terminalId])

  const returnToWindow = useEffectEvent(announceSize)
  useEffect(() => {
    const listener = () => returnToWindow()
    window.addEventListener('focus', listener)
    return () => window.removeEventListener('focus', listener)
  }, [])

  const resize = (cols: number, rows: number) => {
    size.current = { cols, rows }
    Object.assign(usualSize, size.current)
    announceSize()
  }
  return { chunks, write, resize, size }
}
