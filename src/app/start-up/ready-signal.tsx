import { useEffect, useLayoutEffect, useState } from 'react'
import { useConfigStore } from '../../config/config-store'
import { endStartStep } from '../../runtime/start-order'
import { recordStartupTrace } from '../../runtime/startup-trace'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useLateCode } from './late-code'

let isSent = false

/** Tells the host, once in the page's life, that the window can be worked with: it has started, and has been painted. */
export function ReadySignal() {
  const isInitialized = useConfigStore((state) => state.isInitialized)
  const isSwitching = useDirectoryStore((state) => state.isSwitchingDirectory)
  const isReady = useIsPainted() && isInitialized && !isSwitching
  useEffect(() => {
    if (!isReady) return
    // With every server: its lists wait until it is known that no messages come before them.
    if (useSessionUiStore.getState().currentSessionId === null) endStartStep('session')
    if (isSent) return
    isSent = true
    Object.assign(window, { __morvalenAppReady: true })
    window.dispatchEvent(new CustomEvent('morvalen:app-ready'))
    recordStartupTrace('App:ready')
  }, [isReady])
  useLateCode(isReady)
  return null
}

/** A window that nobody sees is never painted, and a host may wait for the signal to show it. */
function useIsPainted(): boolean {
  const [isPainted, setPainted] = useState(document.hidden)
  // Effects run after the first picture: they would wait for a second one.
  useLayoutEffect(() => {
    const note = () => setPainted(true)
    // React takes the change up in a task of its own, after the frame.
    const frame = requestAnimationFrame(note)
    document.addEventListener('visibilitychange', note)
    return () => {
      cancelAnimationFrame(frame)
      document.removeEventListener('visibilitychange', note)
    }
  }, [])
  return isPainted
}
