import { useEffect, useState } from 'react'
import { getGitLog } from '../api/branches-api'
import { useBaseBranch } from '../branches/use-base-branch'
import { fetchBranches } from '../state/git-state'
import type { LanedCommit } from './commit-lanes'

/** Longer branches have grown into something of their own. */
const mostOwnCommits = 300

export type ForkPoint = { index: number; branch: string }

/** From which row on the commits are also those of the branch that this one was made from. Null: there is no such row. */
export function useForkPoint(directory: string, rows: readonly LanedCommit[] | null): ForkPoint | null {
  const { name, ref } = useBaseBranch(directory)
  const [own, setOwn] = useState<ReadonlySet<string>>(new Set())
  const newest = rows?.[0]?.commit.hash
  useEffect(() => void fetchBranches(directory), [directory])
  useEffect(() => {
    if (!ref || !newest) return
    let isCurrent = true
    // Without it the list is the same, only without this line.
    const read = (from: string) =>
      getGitLog(directory, { from, maxCount: mostOwnCommits + 1 }).then(({ all }) => all.map(({ hash }) => hash))
    // Either of the two may be further on: the branch here, or the one of the remote that it follows.
    Promise.all([read(ref), read(name).catch(() => null)]).then(
      ([remote, local]) => isCurrent && setOwn(new Set(local ? remote.filter((hash) => local.includes(hash)) : remote)),
      () => isCurrent && setOwn(new Set()),
    )
    return () => {
      isCurrent = false
    }
  }, [directory, name, ref, newest])
  if (!ref || own.size === 0 || own.size > mostOwnCommits) return null
  const index = rows?.findIndex(({ commit }) => !own.has(commit.hash)) ?? -1
  return index > 0 ? { index, branch: name } : null
}
