import { useEffect } from 'react'
import { create } from 'zustand'
import { useConfigStore } from '../../config/config-store'
import { pause } from '../../lib/pause'
import { awaitStartTurn } from '../../runtime/start-order'
import { doubtServer, fetchLateModules } from '../../ui/late-module'

/** A server that is away does not hold it up for longer. */
const longestWait = 1000
/** On a slow line the files would come before the answers that the user is waiting for. */
const longestWaitForAnswers = 3000

/** True from the moment at which fetching more no longer delays the start. */
export const useIsStartOver = create(() => false)

/** First what the window is used with, then what waits in it for its moment. */
async function beginFetching(): Promise<void> {
  await fetchLateModules()
  useIsStartOver.setState(true)
}

/** Fetches what the first screen was drawn without. */
export function useLateCode(isReady: boolean): void {
  const isConnected = useConfigStore((state) => state.isConnected)
  useEffect(() => (isConnected ? doubtServer : undefined), [isConnected])
  useEffect(() => {
    let isCurrent = true
    const wait = isReady ? Promise.race([awaitStartTurn(), pause(longestWaitForAnswers)]) : pause(isConnected ? longestWaitForAnswers : longestWait)
    void wait.then(() => isCurrent && void beginFetching())
    return () => {
      isCurrent = false
    }
  }, [isReady, isConnected])
}
