import { useEffect, useMemo, useState } from 'react'
import { normalizePath } from '../lib/paths'
import { currentBranchOf, fetchStatus } from './git-state'
import { useGitStore } from './git-store'

/** The branch of a folder. It is read again when the user comes back to the window: they may have changed it elsewhere. */
export function useDirectoryBranch(path: string | null | undefined): string | null {
  const directory = normalizePath(path)
  useEffect(() => {
    const read = () => void fetchStatus(directory)
    read()
    window.addEventListener('focus', read)
    return () => window.removeEventListener('focus', read)
  }, [directory])
  return useGitStore((state) => currentBranchOf(state.directories.get(directory)))
}

/** Changes only when a branch does, not with every changed file. While not enabled it stays as it was. */
export function useCurrentBranchByDirectory(enabled = true): ReadonlyMap<string, string> {
  const live = useGitStore(({ directories }) => {
    if (!enabled) return null
    return JSON.stringify([...directories].map(([path, known]) => [path, currentBranchOf(known)]).filter(([, branch]) => branch))
  })
  const [last, setLast] = useState(live ?? '[]')
  if (live !== null && live !== last) setLast(live)
  const text = live ?? last
  return useMemo(() => new Map(JSON.parse(text) as [string, string][]), [text])
}
