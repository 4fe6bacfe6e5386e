import { useEffect, useRef, useState } from 'react'
import type { HistoryCommit, WantedCommits } from '../../contract/git-history'
import { normalizePath } from '../../lib/paths'
import { explainFailure } from '../../sessions/describe-failure'
import { onReturnToWindow } from '../../ui/after-paint'
import { onGitMutation } from '../api/change-repository'
import { assignCommitLanes, type LanedCommit, type LaneSlots } from './commit-lanes'
import { getHistoryPage } from './history-api'

type Loaded = {
  rows: readonly LanedCommit[]
  slots: LaneSlots
  total: number
  version: string
  comparedCount?: number
  /** What the view wants. */
  wanted?: WantedCommits
  /** What of it was asked for. */
  asked?: WantedCommits
}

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
  /** What the commits changed was only searched in so many of them, the newest ones. */
  comparedCount: number | undefined
  failure: string | null
  isLoading: boolean
  /** The rows are those that were wanted before. */
  isFormer: boolean
  refresh: () => void
}

/**
 * The commits of the current branch, or of all of them. `needed`: how many rows, from the top, the view wants to show. They are read
 * again when `refs` is another text. `wanted`: only these. Keep it while it stays the same.
 */
export function useHistory(directory: string, isAll: boolean, needed: number, refs?: string, wanted?: WantedCommits): History {
  const [loaded, setLoaded] = useState<Loaded | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  const [revision, setRevision] = useState(0)
  const [done, setDone] = useState<{ revision: number; wanted?: WantedCommits } | null>(null)
  const known = useRef<Loaded | null>(null)
  /** The last list of all commits: who has found something comes back to it. */
  const whole = useRef<Loaded | null>(null)
  const show = (next: Loaded) => {
    known.current = next
    if (!next.wanted) whole.current = next
    setLoaded(next)
  }
  const refresh = () => setRevision((count) => count + 1)

  useEffect(() => {
    const stop = new AbortController()
    const { signal } = stop
    if (!wanted && known.current?.wanted && whole.current) show(whole.current)
    const { rows, total: formerTotal } = known.current ?? { rows: [], total: 0 }
    // Who has them all gets the new ones, too, without asking again.
    const room = rows.length === formerTotal ? firstPage : 0
    const count = wanted ? mostAtOnce : Math.min(Math.max(rows.length + room, firstPage), mostAtOnce)
    const read = async (asked: WantedCommits | undefined) => {
      const { commits, total, version, comparedCount } = await getHistoryPage(directory, { isAll, skip: 0, count, wanted: asked, signal })
      if (signal.aborted) return
      setFailure(null)
      const isSame = version === known.current?.version && !wanted && !known.current.wanted
      if (!isSame) show({ ...layOut(commits, wanted), total, version, comparedCount, wanted, asked })
    }
    const readAll = async () => {
      if (!wanted || !('text' in wanted)) return read(wanted)
      // What the messages say is there at once. What was changed takes as long as git needs to compare all files.
      if (known.current?.wanted !== wanted) await read(wanted)
      if (!signal.aborted) await read({ ...wanted, inLines: true })
    }
    readAll()
      .catch((error: unknown) => signal.aborted || setFailure(explainFailure(error)))
      .finally(() => signal.aborted || setDone({ revision, wanted }))
    return () => stop.abort()
  }, [directory, isAll, revision, refs, wanted])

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
    getHistoryPage(directory, { isAll, skip: loaded.rows.length, count, version: loaded.version, wanted: loaded.asked }).then(
      ({ commits, version }) => {
        // The list may have been read anew, and is not drawn yet.
        if (!isCurrent || known.current !== loaded) return
        if (version !== loaded.version) return refresh()
        const { rows, slots } = layOut(commits, loaded.wanted, loaded.slots)
        show({ ...loaded, rows: [...loaded.rows, ...rows], slots })
      },
      (error: unknown) => void (isCurrent && setFailure(explainFailure(error))),
    )
    return () => {
      isCurrent = false
    }
  }, [directory, isAll, loaded, count, failure])

  return {
    rows: loaded?.rows ?? null,
    total: loaded?.total ?? 0,
    comparedCount: loaded?.comparedCount,
    failure,
    isLoading: done?.revision !== revision || done.wanted !== wanted,
    isFormer: loaded !== null && loaded.wanted !== wanted,
    refresh,
  }
}
