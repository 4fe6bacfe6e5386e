import { useEffect, useState } from 'react'
import type { MessageLoaderSnapshot } from '../../../sync/messages/message-history'
import { compareIds } from '../../../sync/messages/message-order'
import { useSyncContext } from '../../../sync/sync-context'
import { revealingMessageStore } from '../reveal-message'
import { recallPlace, type ReadingPlace } from '../scroll/reading-places'
import { firstMessageOfEntry } from '../turns/list-entries'
import type { TranscriptModel } from '../turns/transcript-model'

/** The place at which the session was left, and whether the history that leads there is loaded. Null: it opens at its end. */
export function useOpeningPlace(
  sessionID: string,
  directory: string,
  { entries, entryIndexByMessageId }: TranscriptModel,
  history: MessageLoaderSnapshot,
): { place: ReadingPlace | null; isReady: boolean } {
  const { messageLoader } = useSyncContext()
  // Whoever asks for a message wants to see that one.
  const [place] = useState(() => (revealingMessageStore.getState().request?.sessionId === sessionID ? null : recallPlace(sessionID)))
  const isThere = place !== null && entryIndexByMessageId.has(place.messageId)
  const { resolved, complete, cursor, status } = history
  // Answers whose prompt is still to be loaded are not shown.
  const oldestId = entries[0] ? firstMessageOfEntry(entries[0]).info.id : ''
  // A message that belongs among those shown and is not there has been taken back.
  const isOlder = place !== null && !isThere && compareIds(place.messageId, oldestId) < 0
  const mustLoad = isOlder && resolved && !complete && cursor !== undefined && status !== 'error'
  useEffect(() => {
    if (mustLoad) void messageLoader.loadOlder({ directory, sessionID })
  }, [messageLoader, directory, sessionID, mustLoad, cursor])
  return { place: isThere ? place : null, isReady: resolved && !mustLoad }
}
