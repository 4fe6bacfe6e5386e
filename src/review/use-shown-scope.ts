import { useEffect, useState } from 'react'
import { useKeptState } from '../kit/use-kept-state'
import type { DiffScope } from '../shell/context-panel/context-panel-tabs'
import { endPullWait, useIsPullAwaited } from './comparisons/compared-pull-store'
import { sessionOfTurn, type TurnFiles } from './files/use-turn-files'
import { readReviewScope, type ReviewScope } from './review-scopes'

type Visited = 'turn' | 'pr'

type Options = {
  folder: string
  repository: string
  isVisible: boolean
  /** What somebody has chosen there; null leaves it open. */
  chosen: DiffScope | null
  turn: TurnFiles
}

/**
 * Which changes are shown, and how to show others for a while. Who comes for a file of the last turn sees that one, and what they have
 * chosen before stays chosen. After the next turn that is back as soon as nobody looks: in sight it would take away what is being read, or
 * the field of a comment. So it is with a pull request, which may be asked about meanwhile, until an agent has changed something or
 * another chat is there.
 */
export function useShownScope({ folder, repository, isVisible, chosen, turn }: Options): [ReviewScope, (next: Visited | null) => void] {
  const [visit, setVisit] = useKeptState<{ scope: Visited; during: string | null } | null>(`visit ${folder} ${repository}`, null)
  const visitable = { turn: turn.id, pr: turn.work }
  const show = (next: Visited | null) => setVisit(next && { scope: next, during: visitable[next] })
  const [wasVisible, setWasVisible] = useState(false)
  if (isVisible !== wasVisible) {
    setWasVisible(isVisible)
    if (isVisible && visit && visit.during !== visitable[visit.scope]) show(null)
  }
  const isPullAwaited = useIsPullAwaited(folder) && isVisible
  // Whoever comes for certain changes has the tab say which. Visits leave that open.
  if (chosen) {
    if (visit) show(null)
  } else if (isPullAwaited && (visit?.scope !== 'pr' || visit.during !== turn.work)) show('pr')
  useEffect(() => void (isPullAwaited && endPullWait()), [isPullAwaited])
  const isVisiting = visit?.scope === 'pr' || (visit !== null && sessionOfTurn(visit.during) === sessionOfTurn(turn.id))
  return [isVisiting ? visit.scope : readReviewScope(chosen), show]
}
