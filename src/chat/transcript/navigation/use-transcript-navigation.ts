import { useEffect, useLayoutEffect, useMemo, useRef, type RefObject } from 'react'
import { flashTerms } from '../../search/search-highlights'
import type { MessageListHandle } from '../list/message-list'
import { findMessageElement } from '../list/message-place'
import { revealSessionMessage, type MessageMatch } from '../reveal-message'
import { alignToAnchor } from '../scroll/anchor-alignment'
import type { ReadingPlace } from '../scroll/reading-places'
import type { TranscriptScroller } from '../scroll/transcript-scroller'
import type { TranscriptModel } from '../turns/transcript-model'
import { parseFragment, writeFragment, type Fragment } from './fragments'

/** The promises answer whether the place was reached. */
export type TranscriptNavigation = {
  hasMessage(messageId: string): boolean
  /** Only sets out, and leaves the address as it is. */
  scrollToMessage(messageId: string): void
  /** Makes the match, or else the message, stand out for a moment. */
  showMessage(messageId: string, match?: MessageMatch): Promise<boolean>
  scrollToTurnId(turnId: string): Promise<boolean>
  scrollToMessageId(messageId: string): Promise<boolean>
  scrollByTurnOffset(offset: number): Promise<boolean>
  resumeToLatest(): void
  /** What takes the keys of whoever reads on from there. */
  getFocusTarget(): HTMLElement | null
}

const messageOffset = 50

type Options = {
  sessionId: string
  model: TranscriptModel
  scroller: TranscriptScroller
  listRef: RefObject<MessageListHandle | null>
  /** The fragment of the window's address is about this transcript. */
  ownsAddress: boolean
  openingPlace: ReadingPlace | null
}

/** Goes to turns and messages, and keeps the address's fragment in step. */
export function useTranscriptNavigation({ sessionId, model, scroller, listRef, ownsAddress, openingPlace }: Options): TranscriptNavigation {
  const latest = useRef(model)
  useLayoutEffect(() => {
    latest.current = model
  })
  const applied = useRef('')

  const { goTo, navigation } = useMemo(() => {
    const hasMessage = (messageId: string) => latest.current.entryIndexByMessageId.has(messageId)
    async function scroll({ kind, id }: Fragment, match?: MessageMatch): Promise<boolean> {
      if (!hasMessage(id)) return false
      const anchor = { messageId: id, offsetTop: kind === 'turn' ? 0 : messageOffset, match }
      const reached = alignToAnchor(scroller, () => listRef.current?.alignViewportAnchor(anchor) ?? 'missing')
      const entry = latest.current.entries[latest.current.entryIndexByMessageId.get(id)!]
      if (entry?.kind === 'turn') scroller.chooseActiveTurn(entry.turn.turnId)
      return reached
    }
    function jump(fragment: Fragment): Promise<boolean> {
      if (ownsAddress && hasMessage(fragment.id)) applied.current = writeFragment(fragment)
      return scroll(fragment)
    }
    const operations: TranscriptNavigation = {
      hasMessage,
      scrollToMessage: (id) => void scroll({ kind: 'message', id }),
      async showMessage(id, match) {
        const isReached = await scroll({ kind: 'message', id }, match)
        const { node } = scroller.state.getState()
        const element = isReached && node ? findMessageElement(node, id, match) : null
        const tinted = { backgroundColor: 'color-mix(in srgb, var(--primary-base) 14%, transparent)' }
        if (element && !flashTerms(element, match?.terms ?? [])) element.animate([tinted, { ...tinted, offset: 0.5 }, {}], 1600)
        return isReached
      },
      scrollToTurnId: (id) => jump({ kind: 'turn', id }),
      scrollToMessageId: (id) => jump({ kind: 'message', id }),
      async scrollByTurnOffset(offset) {
        const { turnIds } = latest.current
        if (offset === 0 || turnIds.length === 0) return offset === 0
        const active = turnIds.indexOf(scroller.state.getState().activeTurnId ?? '')
        const id = turnIds[Math.max(0, (active < 0 ? turnIds.length - 1 : active) + offset)]
        if (id) return jump({ kind: 'turn', id })
        scroller.goToBottom()
        return true
      },
      resumeToLatest: () => scroller.goToBottom(),
      getFocusTarget: () => scroller.state.getState().node,
    }
    return { goTo: scroll, navigation: operations }
  }, [scroller, listRef, ownsAddress])

  // What is not loaded is fetched now. Going there once the reader has scrolled it in would take their place away.
  useEffect(() => {
    if (!ownsAddress) return undefined
    const apply = () => {
      const { hash } = location
      const fragment = parseFragment(hash)
      if (!fragment) return
      applied.current = hash
      if (navigation.hasMessage(fragment.id)) void goTo(fragment)
      else revealSessionMessage(sessionId, fragment.id)
    }
    // Before a reload it led to where the reader went on from.
    if (openingPlace && openingPlace.hash === location.hash) applied.current = location.hash
    else apply()
    window.addEventListener('hashchange', apply)
    return () => window.removeEventListener('hashchange', apply)
  }, [ownsAddress, sessionId, openingPlace, goTo, navigation])

  // Back at the end, or in another session, the fragment would only lead the next reload astray.
  useEffect(() => {
    const clear = () => {
      if (applied.current && applied.current === location.hash) applied.current = writeFragment(null)
    }
    const unsubscribe = scroller.state.subscribe(({ isPinned }, previous) => isPinned && !previous.isPinned && clear())
    return () => {
      unsubscribe()
      clear()
    }
  }, [scroller])

  return navigation
}
