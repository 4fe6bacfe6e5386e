import { useEffect } from 'react'
import { useConfigStore } from '../../config/config-store'
import { recordStartupTrace } from '../../runtime/startup-trace'
import { useDirectoryStore } from '../../sessions/directory-store'

let isSent = false

/** Tells the host, once in the page's life, that the window can be worked with. */
export function useReadySignal(): void {
  const isInitialized = useConfigStore((state) => state.isInitialized)
  const isSwitching = useDirectoryStore((state) => state.isSwitchingDirectory)
  useEffect(() => {
    if (isSent || !isInitialized || isSwitching) return
    isSent = true
    Object.assign(window, { __morvalenAppReady: true })
    window.dispatchEvent(new CustomEvent('morvalen:app-ready'))
    recordStartupTrace('App:ready')
  }, [isInitialized, isSwitching])
}
