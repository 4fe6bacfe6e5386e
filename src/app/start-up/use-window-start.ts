import { useCallback, useEffect, useState } from 'react'
import { useConfigStore } from '../../config/config-store'
import { initializeApp } from '../../config/loading/initialize-app'
import { opencodeClient } from '../../runtime/opencode/client'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { keepStarting } from './keep-starting'
import { recoverCatalogue } from './recover-catalogue'

export type WindowStart = {
  /** The window has tried to start for long. It goes on trying all the same. */
  hasFailed: boolean
  /** Another server: what was tried with the one before no longer counts. */
  restart(): void
}

/** Gets the window from "no server yet" to "ready". `isSkipped`: nobody is signed in, or there is no server. */
export function useWindowStart({ isSkipped }: { isSkipped: boolean }): WindowStart {
  const isInitialized = useConfigStore((state) => state.isInitialized)
  const [hasFailed, setFailed] = useState(false)
  const [round, setRound] = useState(0)

  useEffect(() => {
    if (!isSkipped && !useConfigStore.getState().isInitialized) void initializeApp()
  }, [isSkipped, round])
  useEffect(() => {
    if (isSkipped || isInitialized) return
    const stop = keepStarting(() => setFailed(true))
    return () => {
      stop()
      setFailed(false)
    }
  }, [isSkipped, isInitialized, round])

  const isConnected = useConfigStore((state) => state.isConnected) && !isSkipped
  const hasCatalogue = useConfigStore(({ providersLoaded, agentsLoaded }) => providersLoaded && agentsLoaded)
  useEffect(() => {
    if (isConnected && !hasCatalogue) return recoverCatalogue()
  }, [isConnected, hasCatalogue])

  const directory = useDirectoryStore((state) => (state.isSwitchingDirectory ? null : state.currentDirectory))
  useEffect(() => {
    if (isConnected && directory !== null) opencodeClient.setDirectory(directory)
  }, [isConnected, directory])

  const restart = useCallback(() => setRound((last) => last + 1), [])
  return { hasFailed, restart }
}
