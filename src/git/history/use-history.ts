import { useEffect, useRef, useState } from 'react'
import { isPathWithin, normalizePath } from '../../lib/paths'
import { explainFailure } from '../../sessions/describe-failure'
import { followStream } from '../../sync/events/event-followers'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import { onReturnToWindow } from '../../ui/after-paint'
import { onGitMutation } from '../api/change-repository'
import { useGitStore } from '../state/git-store'
import { assignCommitLanes, type LanedCommit, type LaneSlots } from './commit-lanes'
import { getHistoryPage } from './history-api'

type Loaded = { rows: readonly LanedCommit[]; slots: LaneSlots; total: number; version: string }

const firstPage = 200
/** What can be laid out between two frames. */
const nextPage = 1_000
/** For who has jumped ahead, and waits anyway. */
const mostAtOnce = 5_000

export type History = {
  /** The newest ones, as far as they have been read. Null: nothing has been read yet. */
  rows: readonly LanedCommit[] | null
  /** How many there are in all. */
  total: number
  failure: string | null
  isLoading: boolean
  refresh: () => void
}

/**
 * The commits of the current branch, or of all of them. `needed`: how many rows, from the top, the view wants to show. They are read
 * again when `refs` is another text.
 */
export function useHistory(directory: string, isAll: boolean, needed: number, refs?: string): History {
  const [loaded, setLoaded] = useState<Loaded | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const [revision, setRevision] = useState(0)
  const [doneRevision, setDoneRevision] = useState(-1)
  const known = useRef<Loaded | null>(null)
  const show = (next: Loaded) => {
    known.current = next
    setLoaded(next)
  }
  const refresh = () => setRevision((count) => count + 1)

  useEffect(() => {
    let isCurrent = true
    const { rows, total: formerTotal } = known.current ?? { rows: [], total: 0 }
    // A list that had all commits gets the new ones, too, without being asked again.
    const room = rows.length === formerTotal ? firstPage : 0
    const count = Math.min(Math.max(rows.length + room, firstPage), mostAtOnce)
    getHistoryPage(directory, { isAll, skip: 0, count })
      .then(
        ({ commits, total, version }) => {
          if (!isCurrent) return
          setFailure(null)
          if (version !== known.current?.version) show({ ...assignCommitLanes(commits), total, version })
        },
        (error: unknown) => void (isCurrent && setFailure(explainFailure(error))),
      )
      .finally(() => isCurrent && setDoneRevision(revision))
    return () => {
      isCurrent = false
    }
  }, [directory, isAll, revision, refs])

  useEffect(() => {
    const stop = onGitMutation((changed) => normalizePath(changed) === directory && refresh())
    // A terminal or another window may have committed.
    const leave = onReturnToWindow(refresh)
    // While the server was away nothing could be read.
    const stopFollowing = followStream(({ type }) => type === 'connected' && refresh())
    return () => {
      stop()
      leave()
      stopFollowing()
    }
  }, [directory])

  const hasFailed = failure !== null
  useEffect(() => {
    if (!hasFailed) return
    const isUnreadable = ({ directories }: ReturnType<typeof useGitStore.getState>) => directories.get(directory)?.statusError !== undefined
    // A folder that was moved away is back, for instance.
    const stop = useGitStore.subscribe((state, former) => isUnreadable(former) && !isUnreadable(state) && refresh())
    // Or the isolated space runs again.
    const leave = onGitRefreshHint((hint) => {
      if (isPathWithin(directory, hint.directory) || isPathWithin(hint.directory, directory)) refresh()
    })
    return () => {
      stop()
      leave()
    }
  }, [directory, hasFailed])

  const missing = loaded ? Math.min(needed, loaded.total) - loaded.rows.length : 0
  const count = missing > mostAtOnce ? mostAtOnce : missing > 0 ? nextPage : 0
  useEffect(() => {
    // A failure is tried again when somebody refreshes.
    if (!loaded || count === 0 || failure !== null) return
    let isCurrent = true
    getHistoryPage(directory, { isAll, skip: loaded.rows.length, count, version: loaded.version }).then(
      ({ commits, version }) => {
        // The list may have been read anew, and is not drawn yet.
        if (!isCurrent || known.current !== loaded) return
        if (version !== loaded.version) return refresh()
        const { rows, slots } = assignCommitLanes(commits, loaded.slots)
        show({ ...loaded, rows: [...loaded.rows, ...rows], slots })
      },
      (error: unknown) => void (isCurrent && setFailure(explainFailure(error))),
    )
    return () => {
      isCurrent = false
    }
  }, [directory, isAll, loaded, count, failure])

  return { rows: loaded?.rows ?? null, total: loaded?.total ?? 0, failure, isLoading: doneRevision !== revision, refresh }
}
