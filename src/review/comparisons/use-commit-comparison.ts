/*
 * Reads the last commits of a branch and settles which one is shown. Each answer is kept together
 * with the key and the attempt it belongs to, and comparing these two while rendering tells
 * whether it still applies and whether a read is under way. The pick lives in a shared store:
 * `select` writes to it, and the subscription brings the new hash back here.
 */
import { useEffect, useState } from 'react'
import type { GitLog } from '../../contract/git'
import { getGitLog } from '../../git/api/branches-api'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { commitSelectionKey, selectCommit, useCommitSelectionStore } from './commit-selection-store'
import { useReadOn } from './use-read-on'

const mostCommits = 50

export type CommitComparison = {
  commits: GitLog['all']
  /** The newest one until somebody chooses. */
  selectedHash: string | null
  isLoading: boolean
  error: string | null
  refresh: () => void
  select: (hash: string) => void
}

/**
 * `attempt` is the count of refreshes at the time of asking, `key` the runtime, folder and branch
 * that were asked about.
 */
type Answer = { key: string; attempt: number; commits: GitLog['all']; error: string | null }

/** The last commits of the checked out branch, and the one that is shown. */
export function useCommitComparison(directory: string, branch: string | null, isWanted: boolean, isVisible: boolean): CommitComparison {
  const key = commitSelectionKey(directory, branch)
  const hashes = useCommitSelectionStore((state) => state.hashes)
  const [answer, setAnswer] = useState<Answer | null>(null)
  const [attempt, setAttempt] = useState(0)
  useEffect(() => {
    if (!isWanted) return
    let isOver = false
    const runtime = captureRuntime()
    // `news` is spread last, over what was known for the same key. A refresh that fails after 50
    // commits were read therefore keeps those 50 and adds the error, while for another key it
    // starts from an empty list.
    const store = (news: Pick<Answer, 'error'> & Partial<Answer>) => {
      // An answer is dropped if the effect has been cleaned up since, or if the app has moved to
      // another runtime.
      if (!isOver && runtime.isCurrent())
        setAnswer((known) => ({ key, attempt, commits: known?.key === key ? known.commits : [], ...news }))
    }
    // The full ref makes sure that the branch is meant and not a tag of the same name.
    getGitLog(directory, { maxCount: mostCommits, to: branch ? `refs/heads/${branch}` : undefined }).then(
      ({ all }) => store({ commits: all, error: null }),
      (error: unknown) => store({ error: explainFailure(error) }),
    )
    return () => {
      isOver = true
    }
  }, [directory, branch, key, isWanted, attempt])
  // After a change of branch the state still holds the old answer until the new one arrives, and
  // its commits must not pass for those of the new branch.
  const known = answer?.key === key ? answer : null
  const commits = known?.commits ?? []
  // A stored pick counts even if it is not in the list, or the list could not be read.
  const value = hashes[key] ?? commits[0]?.hash ?? null
  const selectedHash = useReadOn({ value, name: value, choice: hashes }, isWanted && isVisible)
  // `isLoading` compares attempts: after a refresh `attempt` is 1 while the answer still says 0,
  // until the new one is stored. With no answer for this key it is true as well, thus from the
  // first render on.
  return {
    commits,
    refresh: () => setAttempt((count) => count + 1),
    selectedHash,
    isLoading: known?.attempt !== attempt,
    error: known?.error ?? null,
    select: (hash) => selectCommit(key, hash),
  }
}
