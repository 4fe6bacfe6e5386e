import { type ReactNode, useContext } from 'react'
import { RowAtRestContext } from '../../transcript/list/row-at-rest'
import { useAlwaysShowActions } from '../use-always-show-actions'

/** For the line below a message, which shows only on hover: while its row flies past, it is just room. */
export function WhenAtRest({ children }: { children: ReactNode }) {
  const isAtRest = useContext(RowAtRestContext)
  const isAlwaysShown = useAlwaysShowActions()
  return isAtRest || isAlwaysShown ? children : <div className="h-7" />
}
