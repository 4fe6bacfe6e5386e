import { useConfigStore } from '../../config/config-store'
import { initializeApp } from '../../config/loading/initialize-app'

const firstPause = 1000
const longestPause = 4000
/** After that the user is told more. The server may still come back by itself, so it is tried on. */
const patience = 40_000

/** Tries to start the window until that has worked. Answers how to stop. */
export function keepStarting(tellFailure: () => void): () => void {
  const begin = Date.now()
  let isStopped = false
  let isTold = false
  let tries = 0
  let timer = setTimeout(tryOnce, firstPause)
  async function tryOnce(): Promise<void> {
    tries += 1
    await initializeApp()
    if (isStopped || useConfigStore.getState().isInitialized) return
    if (!isTold && Date.now() - begin > patience) {
      isTold = true
      tellFailure()
    }
    timer = setTimeout(tryOnce, Math.min(firstPause * 2 ** (tries - 1), longestPause))
  }
  return () => {
    isStopped = true
    clearTimeout(timer)
  }
}
