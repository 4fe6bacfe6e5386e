import { useEffect, useRef, useState } from 'react'
import type { HistoryCommit, WantedCommits } from '../../contract/git-history'
import { normalizePath } from '../../lib/paths'
import { ServerCallError } from '../../runtime/call-server'
import { onReturnToWindow } from '../../ui/after-paint'
import { onGitMutation } from '../api/change-repository'
import { assignCommitLanes, type LanedCommit, type LaneSlots } from './commit-lanes'
import { getHistoryPage } from './history-api'

type Loaded = { rows: readonly LanedCommit[]; slots: LaneSlots; total: number; version: string; wanted?: WantedCommits }

/** What lies between commits that were looked for is not shown, so no line of the graph leads through it. */
function layOut(commits: HistoryCommit[], wanted: WantedCommits | undefined, slots?: LaneSlots) {
  return assignCommitLanes(wanted ? commits.map((commit) => ({ ...commit, parents: [] })) : commits, slots)
}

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
 * again when `lastCommit` is another one. `wanted`: only these. Keep it while it stays the same.
 */
export function useHistory(directory: string, isAll: boolean, needed: number, lastCommit?: string | null, wanted?: WantedCommits): History {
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
    const count = Math.min(Math.max(known.current?.rows.length ?? 0, firstPage), mostAtOnce)
    getHistoryPage(directory, { isAll, skip: 0, count, wanted }).then(
      ({ commits, total, version }) => {
        if (!isCurrent) return
        setFailure(null)
        const isSame = version === known.current?.version && wanted === known.current.wanted
        if (!isSame) show({ ...layOut(commits, wanted), total, version, wanted })
      },
      (error: Error) => isCurrent && setFailure(error.message),
    ).finally(() => isCurrent && setDoneRevision(revision))
    return () => {
      isCurrent = false
    }
  }, [directory, isAll, revision, lastCommit, wanted])

  useEffect(() => {
    const stop = onGitMutation((changed) => normalizePath(changed) === directory && refresh())
    // A terminal or another window may have committed.
    const leave = onReturnToWindow(refresh)
    return () => {
      stop()
      leave()
    }
  }, [directory])

  const missing = loaded ? Math.min(needed, loaded.total) - loaded.rows.length : 0
  const count = missing > mostAtOnce ? mostAtOnce : missing > 0 ? nextPage : 0
  useEffect(() => {
    // A failure is tried again when somebody refreshes.
    if (!loaded || count === 0 || failure !== null) return
    let isCurrent = true
    getHistoryPage(directory, { isAll, skip: loaded.rows.length, count, version: loaded.version, wanted: loaded.wanted }).then(
      ({ commits }) => {
        if (!isCurrent) return
        const { rows, slots } = layOut(commits, loaded.wanted, loaded.slots)
        show({ ...loaded, rows: [...loaded.rows, ...rows], slots })
      },
      (error: Error) => {
        if (!isCurrent) return
        if (error instanceof ServerCallError && error.code === 'changed') refresh()
        else setFailure(error.message)
      },
    )
    return () => {
      isCurrent = false
    }
  }, [directory, isAll, loaded, count, failure])

  return { rows: loaded?.rows ?? null, total: loaded?.total ?? 0, failure, isLoading: doneRevision !== revision, refresh }
}
