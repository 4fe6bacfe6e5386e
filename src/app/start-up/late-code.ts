import { useEffect } from 'react'
import { create } from 'zustand'
import { useConfigStore } from '../../config/config-store'
import { fetchLateModules } from '../../ui/late-module'

/** A server that is slow, or away, does not hold it up for longer. */
const longestWait = 1000

/** True from the moment at which fetching more no longer delays the start. */
export const useIsStartOver = create(() => false)

function beginFetching(): void {
  void fetchLateModules()
  useIsStartOver.setState(true)
}

/** Fetches what the first screen was drawn without. */
export function useLateCode(isReady: boolean): void {
  const isConnected = useConfigStore((state) => state.isConnected)
  useEffect(() => {
    const timer = setTimeout(beginFetching, isReady ? 0 : longestWait)
    return () => clearTimeout(timer)
  }, [isReady, isConnected])
}
