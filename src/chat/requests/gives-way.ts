import { useState, useSyncExternalStore } from 'react'
import { followMediaQueries } from '../../runtime/media-queries'
import { findDictation, isSpeaking, useDictationStore } from '../../voice/dictation-store'
import type { ComposerTarget } from '../composer/composer-types'

/** There a request lies over the composer: see `ComposerFloatingPanel`. */
const lowWindow = '(max-height: 26rem)'

const subscribe = (onChange: () => void) => followMediaQueries([lowWindow], onChange, [])

/** Whether a request would hide that a dictation has failed, or takes long. Most words are there sooner, and move nothing. */
export function useGivesWay(target: ComposerTarget): boolean {
  const isLow = useSyncExternalStore(subscribe, () => matchMedia(lowWindow).matches)
  /** Null: no words are awaited. */
  const hasTrouble = useDictationStore((dictations) => {
    const state = findDictation(dictations, target)
    return state && !isSpeaking(state) ? state.status === 'failed' || state.isSlow : null
  })
  const [hadTrouble, setTrouble] = useState(false)
  // Whoever tries again sees what becomes of it.
  const isHidden = hasTrouble !== null && (hasTrouble || hadTrouble)
  if (isHidden !== hadTrouble) setTrouble(isHidden)
  return isLow && isHidden
}

/** Whether only the header of a request shows. The user can always open it again. */
export function useCollapsed(givesWay: boolean): [collapsed: boolean, setCollapsed: (collapsed: boolean) => void] {
  const [collapsed, setCollapsed] = useState(givesWay)
  const [gaveWay, setGaveWay] = useState(givesWay)
  if (gaveWay !== givesWay) {
    setGaveWay(givesWay)
    setCollapsed(givesWay)
  }
  return [collapsed, setCollapsed]
}
