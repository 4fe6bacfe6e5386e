import { useEffect } from 'react'
import { normalizePath } from '../../lib/paths'
import { fetchStatus, watchStatus } from '../state/git-state'
import { useGitStore, type GitDirectoryState } from '../state/git-store'

/** What is changed in a terminal or an editor shows after this time at the latest. */
const lookingAgain = 3_000
/** Where there is nothing to read, that seldom changes. */
const tryingAgain = 30_000
/** A repository that takes long to read is read less often, but a busy machine must not make the panel late. */
const restFactor = 10
const longestRest = 5_000

const unknown: GitDirectoryState = {}

/** The state of a folder's repository, read again for as long as somebody sees it. */
export function useRepository(path: string, isVisible: boolean): GitDirectoryState {
  const directory = normalizePath(path)
  useEffect(() => {
    if (!directory || !isVisible) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    const look = async () => {
      clearTimeout(timer)
      if (document.hidden) return
      const begin = performance.now()
      await fetchStatus(directory)
      clearTimeout(timer)
      const canBeRead = useGitStore.getState().directories.get(directory)?.status !== undefined
      const rest = canBeRead ? Math.min(longestRest, Math.max(lookingAgain, (performance.now() - begin) * restFactor)) : tryingAgain
      if (!isOver) timer = setTimeout(() => void look(), rest)
    }
    const lookNow = () => void look()
    const forget = watchStatus(directory, { showsLines: true })
    lookNow()
    window.addEventListener('focus', lookNow)
    document.addEventListener('visibilitychange', lookNow)
    return () => {
      isOver = true
      clearTimeout(timer)
      forget()
      window.removeEventListener('focus', lookNow)
      document.removeEventListener('visibilitychange', lookNow)
    }
  }, [directory, isVisible])
  return useGitStore((state) => state.directories.get(directory)) ?? unknown
}
