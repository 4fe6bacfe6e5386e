import type { RefObject } from 'react'
import { directoryStatsSchema, fileLimits } from '../../contract/files'
import { isPathWithin } from '../../lib/paths'
import { callServer } from '../../runtime/call-server'
import { captureRuntime } from '../../runtime/runtime-guard'
import { isStillSpace } from '../../sessions/spaces/session-spaces'
import { onGitRefreshHint, requestGitRefresh } from '../../sync/events/git-refresh'
import { whenPointerRests } from '../../ui/moving-pointer'
import { getFolders, listFolder, type TreeScope } from './folder-listings'

/** A folder's time changes with its entries, whoever changes them: asking for it costs the server next to nothing. */
const interval = 2_000
/** Asking takes a tenth of the time at most, unless each answer takes seconds. */
const restFactor = 9
/** One slow answer, such as the first one of a busy start, doesn't keep changes out of sight for long. */
const longestRest = 10_000

/**
 * Lists those of the folders again whose entries have changed: at once, whenever the agent may have changed something or the user
 * comes back, and every few seconds, but moves no row of `treeRef` from under a pointer. `onChange`: something may have changed, in the
 * folders or in a file. Answers how to stop.
 */
export function followFolders(
  scope: TreeScope,
  treeRef: RefObject<HTMLElement | null>,
  getPaths: () => string[],
  onChange: () => void,
): () => void {
  const runtime = captureRuntime()
  const stopped = new AbortController()
  const { signal } = stopped
  let timer: ReturnType<typeof setTimeout> | undefined
  let isLooking = false
  /** The next hint is its own. Looking at once again would never end while files come and go. */
  let hasTold = false
  let seen: ReadonlyMap<string, number | undefined> = new Map()
  /** When git was last asked. */
  let askedAt = 0

  let stopWaiting = () => {}
  const lookAtRest = () => {
    stopWaiting()
    stopWaiting = whenPointerRests(treeRef.current, () => void look())
  }

  async function look(): Promise<void> {
    if (isLooking || document.hidden || signal.aborted || !runtime.isCurrent()) return
    clearTimeout(timer)
    isLooking = true
    const begin = performance.now()
    try {
      await listChanged()
    } catch {
      // The window tells of a lost connection by itself, and the next look tries again.
    }
    isLooking = false
    if (!signal.aborted) timer = setTimeout(lookAtRest, Math.min(longestRest, Math.max(interval, restFactor * (performance.now() - begin))))
  }

  async function listChanged(): Promise<void> {
    if (isStillSpace(scope.root)) return
    const paths = getPaths()
    const times = await readFolderTimes(scope.root, paths)
    if (signal.aborted || !runtime.isCurrent()) return
    const folders = getFolders(scope)
    const outdated = paths.filter((path) => {
      // A folder that is gone shows in the folder above.
      const isThere = times.has(path) || path === scope.root
      return isThere && folders.has(path) && folders.get(path)!.mtimeMs !== times.get(path)
    })
    const hasChanged = paths.some((path) => {
      const now = times.get(path)
      // What came into a folder while it was closed is in its first listing, but git was not asked about it.
      if (!seen.has(path) && now !== undefined && now > askedAt) return true
      const before = seen.has(path) ? seen.get(path) : folders.get(path)?.mtimeMs
      return before !== undefined && before !== now
    })
    seen = new Map(paths.map((path) => [path, times.get(path)]))
    await Promise.all(outdated.map((path) => listFolder(scope, path)))
    if (!hasChanged) return
    // Whatever else shows the state of git learns it here, too. The answer comes back as a hint.
    hasTold = true
    requestGitRefresh({ directory: scope.root })
  }

  const askGit = () => {
    askedAt = Date.now()
    onChange()
  }
  const lookNow = () => {
    lookAtRest()
    askGit()
  }
  const stopHints = onGitRefreshHint(({ directory, paths }) => {
    if (!isPathWithin(directory, scope.root) && !isPathWithin(scope.root, directory)) return
    // A changed .gitignore hides and shows entries of folders that are as they were.
    if (paths?.some((path) => path.endsWith('.gitignore'))) for (const path of getPaths()) void listFolder(scope, path, { isChanged: true })
    // What could not be read may be there by now, as when an isolated space has started.
    for (const path of getPaths()) if (getFolders(scope).get(path)?.error !== undefined) void listFolder(scope, path)
    if (hasTold) askGit()
    else lookNow()
    hasTold = false
  })
  document.addEventListener('visibilitychange', lookNow, { signal })
  window.addEventListener('focus', lookNow, { signal })
  lookNow()
  return () => {
    stopped.abort()
    stopHints()
    stopWaiting()
    clearTimeout(timer)
  }
}

/** When an entry last came or went in each of these folders. One that is gone is missing. */
async function readFolderTimes(directory: string, paths: readonly string[]): Promise<ReadonlyMap<string, number>> {
  const times = new Map<string, number>()
  for (let from = 0; from < paths.length; from += fileLimits.directoryStatsPaths) {
    const body = { paths: paths.slice(from, from + fileLimits.directoryStatsPaths) }
    const { results } = await callServer('/api/fs/directory-stats', directoryStatsSchema, { method: 'POST', directory, body })
    for (const { path, mtimeMs } of results) if (mtimeMs !== undefined) times.set(path, mtimeMs)
  }
  return times
}
