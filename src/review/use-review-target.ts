import { useEffect, useEffectEvent, useState } from 'react'
import { fetchStatus } from '../git/state/git-state'
import { normalizePath, resolvePath } from '../lib/paths'
import { useUIStore } from '../shell/ui-store'
import { findLaterChanges } from './files/later-changes'
import { findReviewFile, type ReviewFile } from './files/review-files'
import { reviewScopes, type ReviewScope } from './review-scopes'

/** The file that somebody came for. Another object asks anew: the file may go and come back while others are read. */
export type ReviewTarget = { path: string }

type Options = {
  /** Of the panel. */
  directory: string
  /** Whose changes it shows. */
  folder: string
  /** The one that is shown where the folder holds several. */
  repository: string
  isVisible: boolean
  /** The one that is shown. */
  scope: ReviewScope
  lists: Partial<Record<ReviewScope, readonly ReviewFile[] | null>>
  /** Nothing more is being read. */
  isComplete: boolean
  /** Whether the last turn is the one that this answer ended. */
  isTurnOf: (answer: string) => boolean
  showScope: (scope: ReviewScope) => void
}

/**
 * The file that somebody asked for elsewhere in the window, in the first scope that has its change. One that has no such change any more
 * is opened itself. Each request is answered once.
 */
export function useReviewTarget({
  directory,
  folder,
  repository,
  isVisible,
  scope: shown,
  lists,
  isComplete,
  isTurnOf,
  showScope,
}: Options): ReviewTarget | null {
  const pending = useUIStore(({ pendingDiff }) => pendingDiff)
  const request = isVisible && pending && normalizePath(pending.directory) === normalizePath(directory) ? pending : null
  const [answer, setAnswer] = useState<{ request: object; scope: ReviewScope; target: ReviewTarget } | null>(null)
  const wanted = request?.scope
  const isOfOtherTurn = request?.answer !== undefined && !isTurnOf(request.answer)
  // Where the file is listed for other changes than those of the answer. Of git's lists that has to be found out.
  const [later, setLater] = useState<{ request: object; scopes: readonly ReviewScope[] } | null>(null)
  const isCompared = later !== null && later.request === request
  const others = [...(isCompared ? later.scopes : []), ...(isOfOtherTurn ? (['turn'] as const) : [])]
  const scopes = [...(wanted ? [wanted] : []), ...reviewScopes].filter((known) => !others.includes(known))
  // Elsewhere the same file has other changes as well.
  const isAwaited = wanted !== undefined && !lists[wanted] && !isComplete
  const listing = request && !isAwaited ? scopes.find((known) => findReviewFile(lists[known], request.path, folder)) : undefined
  const isInDoubt = request?.answer !== undefined && !isCompared && (listing === 'working' || listing === 'staged')
  const scope = isInDoubt ? undefined : listing
  const file = request && scope ? findReviewFile(lists[scope], request.path, folder) : undefined
  if (request && scope && file && answer?.request !== request) setAnswer({ request, scope, target: { path: file.path } })
  const isUnchanged = request !== null && !listing && isComplete

  const compare = useEffectEvent((message: string, path: string) => findLaterChanges({ answer: message, path, folder, repository, lists }))
  useEffect(() => {
    if (!request?.answer || !isInDoubt) return
    const { answer: message, path } = request
    const find = async () => {
      const found = await compare(message, path)
      if (found.length === 0) return found
      // The change may have been staged since the lists were read.
      await fetchStatus(repository)
      return compare(message, path)
    }
    void find().then((found) => setLater({ request, scopes: found }))
  }, [request, isInDoubt, repository])

  useEffect(() => {
    if (!request || (answer?.request !== request && !isUnchanged)) return
    const { setPendingDiff, openContextFile } = useUIStore.getState()
    setPendingDiff(null)
    if (answer?.request === request) showScope(answer.scope)
    else openContextFile(directory, resolvePath(folder, request.path))
  }, [request, answer, isUnchanged, showScope, directory, folder])

  return answer?.scope === shown ? answer.target : null
}
