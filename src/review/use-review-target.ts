import { useEffect, useState } from 'react'
import { normalizePath, resolvePath } from '../lib/paths'
import { useUIStore } from '../shell/ui-store'
import { findReviewFile, type ReviewFile } from './files/review-files'
import { reviewScopes, type ReviewScope } from './review-scopes'

/** The file that somebody came for. Another object asks anew: the file may go and come back while others are read. */
export type ReviewTarget = { path: string }

type Options = {
  /** Of the panel. */
  directory: string
  /** Whose changes it shows. */
  folder: string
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
 * The file that somebody asked for elsewhere in the window, in the first scope that has it. One that has no changes any more is
 * opened itself. Each request is answered once.
 */
export function useReviewTarget({
  directory,
  folder,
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
  const scopes = [...(wanted ? [wanted] : []), ...reviewScopes].filter((known) => known !== 'turn' || !isOfOtherTurn)
  // Elsewhere the same file has other changes as well.
  const isAwaited = wanted !== undefined && !lists[wanted] && !isComplete
  const scope = request && !isAwaited ? scopes.find((known) => findReviewFile(lists[known], request.path, folder)) : undefined
  const file = request && scope ? findReviewFile(lists[scope], request.path, folder) : undefined
  if (request && scope && file && answer?.request !== request) setAnswer({ request, scope, target: { path: file.path } })
  const isUnchanged = request !== null && !file && isComplete

  useEffect(() => {
    if (!request || (answer?.request !== request && !isUnchanged)) return
    const { setPendingDiff, openContextFile } = useUIStore.getState()
    setPendingDiff(null)
    if (answer?.request === request) showScope(answer.scope)
    else openContextFile(directory, resolvePath(folder, request.path))
  }, [request, answer, isUnchanged, showScope, directory, folder])

  return answer?.scope === shown ? answer.target : null
}
