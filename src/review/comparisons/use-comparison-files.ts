import { useCallback, useEffect, useMemo, useRef, useState } from 'react'
import type { CommitFile } from '../../contract/git-history'
import { getCommitDetails } from '../../git/history/history-api'
import type { RepositoryPlace } from '../../git/state/repository-place'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { keepIfSame } from '../../sync/same-content'
import { listComparedFiles, type ReviewFile } from '../files/review-files'
import type { ComparedPoint } from '../files/diff-source'
import { getRangeFiles } from '../../git/history/comparison-api'

/** One commit, or the branches that the checked out one is compared with. */
export type WantedComparison = { commit: string } | { bases: readonly string[] }

type Answer = { key: string; point?: ComparedPoint; files?: CommitFile[]; failure?: string }

export type ComparisonFiles = {
  /** Null while they are being read for the first time. */
  files: ReviewFile[] | null
  /** What their diffs are asked for with. */
  point: ComparedPoint | null
  failure?: string
  reload: () => void
}

/** The files of a comparison, read again when `version` changes. */
export function useComparisonFiles(
  directory: string,
  repository: RepositoryPlace | null,
  wanted: WantedComparison | null,
  version: unknown,
): ComparisonFiles {
  const [answer, setAnswer] = useState<Answer | null>(null)
  const newest = useRef<object | null>(null)
  const key = JSON.stringify(wanted)
  const reload = useCallback(() => {
    const request = JSON.parse(key) as WantedComparison | null
    if (!request) return
    const own = (newest.current = {})
    const runtime = captureRuntime()
    const read = async (): Promise<Answer> => {
      if ('commit' in request)
        return { key, point: { commit: request.commit }, files: (await getCommitDetails(directory, request.commit)).files }
      const { start, files } = await getRangeFiles(directory, request.bases)
      return { key, point: { since: start }, files }
    }
    void read()
      .catch((error: unknown): Answer => ({ key, failure: explainFailure(error) }))
      .then((next) => {
        if (newest.current !== own || !runtime.isCurrent()) return
        // What was read before is better than nothing.
        setAnswer((known) => {
          const before = known?.key === key ? known : undefined
          // The search reads the files again with each new list: as many changed lines may be other ones.
          return next.failure ? { ...before, ...next } : { ...next, point: keepIfSame(before?.point, next.point) }
        })
      })
  }, [key, directory])
  // A commit stays what it is.
  const occasion = wanted && 'commit' in wanted ? null : version
  useEffect(() => {
    reload()
    return () => {
      newest.current = null
    }
  }, [reload, occasion])

  const known = answer?.key === key ? answer : null
  const listed = known?.files
  const files = useMemo(() => (listed && repository ? listComparedFiles(listed, repository) : null), [listed, repository])
  return { files, point: known?.point ?? null, failure: known?.failure, reload }
}
