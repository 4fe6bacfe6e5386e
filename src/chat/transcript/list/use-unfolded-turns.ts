import { useCallback, useState } from 'react'
import { recallChoice, rememberChoice } from '../../messages/parts/use-remembered-choice'

const keyOf = (turnId: string) => `turn:${turnId}`

/** Which turns show all their work. They are as the reader left them, also those that arrive later. */
export function useUnfoldedTurns() {
  const [changed, setChanged] = useState<ReadonlyMap<string, boolean>>(new Map())
  const isUnfolded = useCallback((turnId: string) => changed.get(turnId) ?? recallChoice(keyOf(turnId)) ?? false, [changed])
  const setUnfolded = useCallback((turnId: string, unfolded: boolean) => {
    rememberChoice(keyOf(turnId), unfolded)
    setChanged((turns) => new Map(turns).set(turnId, unfolded))
  }, [])
  const toggleTurn = useCallback((turnId: string) => setUnfolded(turnId, !recallChoice(keyOf(turnId))), [setUnfolded])
  return { isUnfolded, setUnfolded, toggleTurn }
}
