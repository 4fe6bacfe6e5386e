import { useEffect } from 'react'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import type { OpenFile } from '../content/open-file'

/** In milliseconds. */
const shortestPause = 2000

/** Keeps an open file as it is on the disk while somebody sees it, and saves it when they turn away. */
export function useFollowedDisk(file: OpenFile, visible: boolean): void {
  useEffect(() => file.open(), [file])
  useEffect(() => {
    if (!visible) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isStopped = false
    const check = async () => {
      const begun = performance.now()
      if (!document.hidden) await file.check()
      // A log that grows is read as a whole each time: the longer that takes, the longer it rests.
      const pause = Math.max(shortestPause, 4 * (performance.now() - begun))
      clearTimeout(timer)
      if (!isStopped) timer = setTimeout(() => void check(), pause)
    }
    const followPage = () => (document.hidden ? void file.saveUnasked() : void check())
    void check()
    document.addEventListener('visibilitychange', followPage)
    // An agent has just changed something.
    const stopHints = onGitRefreshHint(() => void check())
    return () => {
      isStopped = true
      clearTimeout(timer)
      stopHints()
      document.removeEventListener('visibilitychange', followPage)
      void file.saveUnasked()
    }
  }, [file, visible])
}
