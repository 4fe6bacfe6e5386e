import { useEffect, useEffectEvent, useRef } from 'react'
import type { TerminalMessage } from '../../contract/terminal'
import { requestGitRefresh } from '../../sync/events/git-refresh'
import type { ReadPlace } from '../core/terminal-records'
import { usualSize } from '../sessions/terminal-calls'
import { terminalSocket, useTerminalConnection } from '../sessions/terminal-connection'
import { changeTab, endOf, type TerminalTab } from '../sessions/terminal-store'
import { readSignals } from './program-signals'
import { showMessage } from './show-message'
import type { TerminalScreen } from '../viewport/viewport-props'

type Size = { cols: number; rows: number }

/** In milliseconds. A command that prints nothing for so long has probably ended. */
const silence = 1_000

/** Where older output was read in terminals that are out of sight, by their id. */
const places = new Map<string, ReadPlace>()

/** Connects a view with the terminal of its tab. While nobody sees it, only what the program signals counts. */
export function useTerminal(
  directory: string,
  { id: tabId, terminalId, status, title, hasRung }: TerminalTab,
  isVisible: boolean,
  screen: TerminalScreen | null,
) {
  /** See `showMessage`. */
  const shown = useRef<number | null>(null)
  const size = useRef<Size>({ ...usualSize })
  /** What is typed before the shell is there. Null: it is. */
  const early = useRef<string | null>('')

  const lastEntered = useRef(-Infinity)
  const untilSilent = useRef<ReturnType<typeof setTimeout>>(undefined)
  /** Commands change files, and commit them. What runs for hours, such as a server, is hardly ever silent for long enough. */
  const noteOutput = () => {
    clearTimeout(untilSilent.current)
    const duration = performance.now() - lastEntered.current
    if (duration < Infinity) untilSilent.current = setTimeout(() => requestGitRefresh({ directory }), Math.max(silence, duration / 5))
  }

  /** Two windows may show the same terminal. It has the size of the one that somebody uses. */
  const announceSize = () => {
    if (terminalId && isVisible && document.hasFocus()) terminalSocket().send({ t: 'resize', s: terminalId, ...size.current })
  }
  const write = (text: string) => {
    // A new shell gets its first command whole, although the connection may come back in the middle of that.
    if (early.current === null && useTerminalConnection.getState().isLost) return
    if (text.includes('\r')) lastEntered.current = performance.now()
    if (early.current !== null) early.current += text
    else if (terminalId) terminalSocket().send({ t: 'write', s: terminalId, d: text, ...size.current })
  }

  const take = useEffectEvent((message: TerminalMessage) => {
    if (message.t === 'output') noteOutput()
    else if (message.t === 'exit') requestGitRefresh({ directory })
    if (message.t === 'snapshot' || message.t === 'output') {
      const signals = readSignals(message.t === 'output' ? message.d : message.history)
      if (signals.title !== undefined && signals.title !== title) changeTab(directory, tabId, { title: signals.title })
      // Old output rang long ago.
      if (signals.hasRung && message.t === 'output' && !isVisible && !hasRung) changeTab(directory, tabId, { hasRung: true })
    }
    const before = shown.current
    const isWhole = message.t === 'snapshot' && isVisible
    // A screen that has the terminal's older output, as after a lost connection, still stands where that is read.
    const place = isWhole && (before === null ? places.get(message.s) : screen?.readPlace())
    // Out of sight the screen rests. It gets everything when it is seen again.
    shown.current = showMessage(message, isVisible ? screen : null, before)
    if (isWhole) places.delete(message.s)
    // One that has missed nothing was not written anew.
    if (place && shown.current !== before) screen?.returnTo(place)
    if (message.t === 'unknown') {
      early.current = ''
      return changeTab(directory, tabId, { status: 'lost' })
    }
    if (message.t === 'exit' || (message.t === 'snapshot' && message.status === 'exited')) {
      changeTab(directory, tabId, { status: 'exited', ...endOf(message) })
    }
    if (message.t !== 'snapshot') return
    announceSize()
    const typed = early.current
    early.current = null
    if (typed) write(typed)
  })
  useEffect(() => terminalSocket().connect(), [])
  const isThere = terminalId !== null && !['new', 'starting', 'lost'].includes(status)
  useEffect(() => void (shown.current = null), [terminalId, screen])
  useEffect(() => {
    if (!isThere || !screen) return undefined
    const stop = terminalSocket().follow(terminalId, { tell: (message) => take(message), isUnseen: !isVisible })
    return () => {
      stop()
      const place = screen.readPlace()
      if (place) places.set(terminalId, place)
    }
  }, [terminalId, isThere, isVisible, screen])
  // While the connection stays away, people read that nothing is sent.
  useEffect(() => useTerminalConnection.subscribe(({ isLost }) => void (early.current &&= isLost ? '' : early.current)), [])
  // What was meant for a shell that did not come must not run in a later one.
  useEffect(() => void (early.current = terminalId === null ? '' : (early.current ?? '')), [terminalId])

  useEffect(() => {
    if (isVisible && hasRung) changeTab(directory, tabId, { hasRung: false })
  }, [isVisible, hasRung, directory, tabId])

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
  return { write, resize, announceSize, size }
}
