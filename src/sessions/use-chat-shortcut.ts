import { useEffect, useEffectEvent } from 'react'
import type { ShortcutActionId } from '../shell/shortcuts/actions'
import { useShortcutActions } from '../shell/shortcuts/use-shortcut-actions'
import { findPinnedSession, usePinnedChatScope } from './chat-scope'

/** What the chats on screen do, by action and session. That in the main column has no session here. */
const chats = new Map<string, () => unknown>()

const keyOf = (id: ShortcutActionId, pinnedId: string | null = '') => `${id} ${pinnedId}`

/**
 * For what each chat does for itself: the key is for the one in which it is pressed, else for that in the main column. Every chat
 * listens for all of them, as the main column may show one that can't do it.
 */
export function useChatShortcut(id: ShortcutActionId, run: () => unknown): void {
  const key = keyOf(id, usePinnedChatScope()?.sessionId)
  const runLatest = useEffectEvent(run)
  useEffect(() => {
    chats.set(key, () => runLatest())
    return () => void chats.delete(key)
  }, [key])
  useShortcutActions({
    [id]({ target }: KeyboardEvent) {
      const meant = chats.get(keyOf(id, findPinnedSession(target)))
      return meant !== undefined && meant()
    },
  })
}
