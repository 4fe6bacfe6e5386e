import { useEffect, useEffectEvent, useState, useSyncExternalStore } from 'react'
import { followMediaQueries } from '../../runtime/media-queries'
import { draftKey } from '../../sessions/drafts/composer-drafts'
import { afterPaint } from '../../ui/after-paint'
import type { ComposerTarget } from '../composer/composer-types'
import { getComposerText, subscribeComposerTexts } from '../composer/content/composer-texts'
import { useSpokenTexts } from '../composer/content/spoken-texts'

/** In a window this low a request lies over the composer: see `ComposerFloatingPanel`. */
const lowWindow = '(max-height: 26rem)'

const subscribe = (onChange: () => void) => followMediaQueries([lowWindow], onChange, [])

/** Whether a request would hide what the user types, or that spoken words have failed to come or take long. */
export function useGivesWay(target: ComposerTarget): boolean {
  const isLow = useSyncExternalStore(subscribe, () => matchMedia(lowWindow).matches)
  const isTyping = useIsTyping(target)
  /** Null: no words are awaited. */
  const hasTrouble = useSpokenTexts((texts) => {
    const text = texts.find(({ isFor }) => isFor(target))
    // Most words are there sooner, and move nothing.
    return text && text.state !== 'speaking' ? text.state !== 'awaited' : null
  })
  const [hadTrouble, setTrouble] = useState(false)
  // Whoever tries again sees what becomes of it.
  const isHidden = hasTrouble !== null && (hasTrouble || hadTrouble)
  if (isHidden !== hadTrouble) setTrouble(isHidden)
  return isLow && (isHidden || isTyping)
}

/** From the first key until the message is sent, or its words are deleted. */
function useIsTyping({ identity }: ComposerTarget): boolean {
  const [typedIn, setTypedIn] = useState<string | null>(null)
  const key = draftKey(identity)
  const isTyping = typedIn === key
  const begin = useEffectEvent(() => getComposerText(identity).text !== '' && setTypedIn(key))
  // Only until the first key: what listens to each of them makes letters show later. That one, too, shows before anything gives way.
  useEffect(() => (isTyping ? undefined : followTyping(() => afterPaint(begin))), [isTyping, key])
  const endIfEmpty = useEffectEvent(() => getComposerText(identity).text === '' && setTypedIn(null))
  useEffect(() => subscribeComposerTexts(() => endIfEmpty()), [])
  return isTyping
}

/** Answers how to stop. */
function followTyping(onKey: () => void): () => void {
  const listeners = new AbortController()
  window.addEventListener(
    'input',
    ({ target }) => {
      if ((target as Element).closest('[data-chat-input="true"]')) onKey()
    },
    { capture: true, signal: listeners.signal },
  )
  return () => listeners.abort()
}

/** Whether only the header of a request shows. The user can always open it again, until they type on. */
export function useCollapsed(givesWay: boolean): [collapsed: boolean, setCollapsed: (collapsed: boolean) => void] {
  const [collapsed, setCollapsed] = useState(givesWay)
  const [gaveWay, setGaveWay] = useState(givesWay)
  if (gaveWay !== givesWay) {
    setGaveWay(givesWay)
    setCollapsed(givesWay)
  }
  useEffect(() => (givesWay ? followTyping(() => setCollapsed(true)) : undefined), [givesWay])
  return [collapsed, setCollapsed]
}
