import { useEffect, useState } from 'react'
import type { MessageWithParts } from '../../../runtime/opencode/records'
import type { MessageLoaderSnapshot } from '../../../sync/messages/message-history'
import { compareIds } from '../../../sync/messages/message-order'
import { useSyncContext } from '../../../sync/sync-context'
import { revealingMessageStore } from '../reveal-message'
import { recallPlace, type ReadingPlace } from '../scroll/reading-places'

/** The place at which the session was left, and whether the history that leads there is loaded. Null: it opens at its end. */
export function useOpeningPlace(
  sessionID: string,
  directory: string,
  messages: readonly MessageWithParts[],
  history: MessageLoaderSnapshot,
): { place: ReadingPlace | null; isReady: boolean } {
  const { messageLoader } = useSyncContext()
  // Whoever asks for a message wants to see that one.
  const [place] = useState(() => (revealingMessageStore.getState().request?.sessionId === sessionID ? null : recallPlace(sessionID)))
  const isThere = place !== null && messages.some(({ info }) => info.id === place.messageId)
  const { resolved, complete, cursor, status } = history
  // A message that belongs among those at hand and is not there has been taken back.
  const isOlder = place !== null && !isThere && compareIds(place.messageId, messages[0]?.info.id ?? '') < 0
  const mustLoad = isOlder && resolved && !complete && cursor !== undefined && status !== 'error'
  useEffect(() => {
    if (mustLoad) void messageLoader.loadOlder({ directory, sessionID })
  }, [messageLoader, directory, sessionID, mustLoad, cursor])
  return { place: isThere ? place : null, isReady: resolved && !mustLoad }
}
