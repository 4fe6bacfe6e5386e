import { useEffect } from 'react'
import { create } from 'zustand'
import { useConfigStore } from '../../config/config-store'
import { pause } from '../../lib/pause'
import { awaitStartTurn } from '../../runtime/start-order'
import { fetchLateModules } from '../../ui/late-module'

/** A server that is away does not hold it up for longer. */
const longestWait = 1000
/** A server that has answered gets time to say the rest. */
const longestWaitForAnswers = 3000
/** Until the newest sessions show, this many questions go to the server one after the other. */
const roundTripsToLists = 8

/** True from the moment at which fetching more no longer delays the start. */
export const useIsStartOver = create(() => false)

function beginFetching(): void {
  void fetchLateModules()
  useIsStartOver.setState(true)
}

/** On a slow line the files would come before the lists that the user is waiting for. On a good one nobody notices the wait. */
async function awaitLists(): Promise<void> {
  const [page] = performance.getEntriesByType('navigation') as PerformanceNavigationTiming[]
  const roundTrip = page ? page.responseStart - page.requestStart : 0
  await Promise.race([awaitStartTurn(), pause(Math.min(roundTripsToLists * roundTrip, longestWaitForAnswers))])
}

/** Fetches what the first screen was drawn without. */
export function useLateCode(isReady: boolean): void {
  const isConnected = useConfigStore((state) => state.isConnected)
  useEffect(() => {
    let isCurrent = true
    const wait = isReady ? awaitLists() : pause(isConnected ? longestWaitForAnswers : longestWait)
    void wait.then(() => isCurrent && beginFetching())
    return () => {
      isCurrent = false
    }
  }, [isReady, isConnected])
}
