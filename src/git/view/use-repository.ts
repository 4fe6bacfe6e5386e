import { useEffect, useRef, useState } from 'react'
import { normalizePath } from '../../lib/paths'
import { fetchStatus, forgetStatusReading, untilCounted, watchStatus } from '../state/git-state'
import { useGitStore, type GitDirectoryState } from '../state/git-store'

/** What is changed in a terminal or an editor shows after this time at the latest. */
const lookingAgain = 3_000
/** Where there is nothing to read, that seldom changes. */
const tryingAgain = 30_000
/** A repository that takes long to read is read less often, but a busy machine must not make the panel late. */
const restFactor = 10
const longestRest = 5_000

/** Longer than most repositories take, and much longer than this one took before. */
const usualSilence = 10_000
const silenceFactor = 3

const unknown: GitDirectoryState = {}

type Repository = GitDirectoryState & {
  /** It is as git said since somebody came to see it, and not as they left it. */
  isUpToDate: boolean
  /** Git has been asked, and doesn't answer. */
  isSilent: boolean
  /** Asks it anew. */
  askAgain: () => void
}

/** The state of a folder's repository, read again for as long as somebody sees it. */
export function useRepository(path: string, isVisible: boolean): Repository {
  const directory = normalizePath(path)
  const [answer, setAnswer] = useState<'awaited' | 'missing' | 'given'>('awaited')
  const known = useGitStore((state) => state.directories.get(directory)) ?? unknown
  /** One may be begun there at any moment, and is then looked at as often as others. */
  const hasNone = known.isGitRepo === false
  const lookNow = useRef(() => {})
  useEffect(() => {
    if (!directory || !isVisible) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let isOver = false
    let lastDuration = 0
    const look = async () => {
      clearTimeout(timer)
      if (document.hidden) return
      const begin = performance.now()
      const silence = setTimeout(() => !isOver && setAnswer('missing'), Math.max(usualSilence, lastDuration * silenceFactor))
      await fetchStatus(directory)
      clearTimeout(silence)
      if (!isOver) setAnswer('given')
      await untilCounted(directory)
      clearTimeout(timer)
      if (isOver) return
      lastDuration = performance.now() - begin
      const canBeRead = useGitStore.getState().directories.get(directory)?.status !== undefined
      const rest = canBeRead ? Math.min(longestRest, Math.max(lookingAgain, lastDuration * restFactor)) : tryingAgain
      timer = setTimeout(() => void look(), rest)
    }
    const begin = () => void look()
    lookNow.current = begin
    const forget = watchStatus(directory, { showsLines: true })
    begin()
    window.addEventListener('focus', begin)
    document.addEventListener('visibilitychange', begin)
    return () => {
      isOver = true
      clearTimeout(timer)
      setAnswer('awaited')
      forget()
      window.removeEventListener('focus', begin)
      document.removeEventListener('visibilitychange', begin)
    }
  }, [directory, isVisible, hasNone])
  const askAgain = () => {
    setAnswer('awaited')
    forgetStatusReading(directory)
    lookNow.current()
  }
  return { ...known, isUpToDate: answer === 'given', isSilent: answer === 'missing', askAgain }
}
