import { useEffect, useEffectEvent } from 'react'
import { isStillSpace } from '../../sessions/spaces/session-spaces'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import { storedFileDrafts } from '../../kit/files/draft-records'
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
    const leave = () => {
      saveUnasked()
      followLeftFile(file, { directory, path })
    }
    const comeBack = () => {
      // Perhaps to another page than the one that could not save it.
      if (takeUpLeftFile(path)) void storedFileDrafts.then(saveUnasked)
      void check()
    }
    const followPage = () => (document.hidden ? leave() : comeBack())
    comeBack()
    document.addEventListener('visibilitychange', followPage)
    // An agent has just changed something.
    const stopHints = onGitRefreshHint(() => void check())
    return () => {
      isStopped = true
      clearTimeout(timer)
      stopHints()
      document.removeEventListener('visibilitychange', followPage)
      leave()
    }
  }, [file, visible, directory, path])
}
