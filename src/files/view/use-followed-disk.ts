import { useEffect, useEffectEvent } from 'react'
import { isStillSpace } from '../../sessions/spaces/session-spaces'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import type { EditorWork } from '../../kit/files/file-editors'
import type { OpenFile } from '../../kit/files/open-file'
import { type FilePlace, followLeftFile, takeUpLeftFile } from './left-files'

/** In milliseconds. */
const shortestPause = 2000

/** Keeps an open file as it is on the disk while somebody sees it, and saves it when they turn away, with what an editor still has of it. */
export function useFollowedDisk(file: OpenFile, work: EditorWork | null, visible: boolean, { directory, path }: FilePlace): void {
  const saveUnasked = useEffectEvent(() => void (work ?? file).saveUnasked())
  useEffect(() => file.open(), [file])
  useEffect(() => {
    if (!visible) return
    takeUpLeftFile(path)
    let timer: ReturnType<typeof setTimeout> | undefined
    let isStopped = false
    const check = async () => {
      const begun = performance.now()
      if (!document.hidden && !isStillSpace(path)) await file.check()
      // A log that grows is read as a whole each time: the longer that takes, the longer it rests.
      const rest = Math.max(shortestPause, 4 * (performance.now() - begun))
      clearTimeout(timer)
      if (!isStopped) timer = setTimeout(() => void check(), rest)
    }
    const followPage = () => (document.hidden ? saveUnasked() : void check())
    void check()
    document.addEventListener('visibilitychange', followPage)
    // An agent has just changed something.
    const stopHints = onGitRefreshHint(() => void check())
    return () => {
      isStopped = true
      clearTimeout(timer)
      stopHints()
      document.removeEventListener('visibilitychange', followPage)
      saveUnasked()
      followLeftFile(file, { directory, path })
    }
  }, [file, visible, directory, path])
}
