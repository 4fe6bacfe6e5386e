import { useMemo, useState } from 'react'
import { hasSameItems } from '../../../lib/collections'
import { timeStreamMetric } from '../../../lib/stream-metrics'
import type { MessageWithParts } from '../../../runtime/opencode/records'
import { useUIStore } from '../../../shell/ui-store'
import { foldSyntheticContextMessages } from './fold-context'
import { buildMessageListEntries, messageIdsOfEntry } from './list-entries'
import { projectTurns } from './project-turns'
import { applyRetryNotice, type RetryOverlay } from './retry-notice'
import type { MessageListEntry, TurnProjection } from './turn-types'

/** A session's messages as the transcript shows them. The list and all that scrolls in it go by this one index. */
export type TranscriptModel = {
  projection: TurnProjection
  entries: readonly MessageListEntry[]
  turnIds: readonly string[]
  /** A turn's id is that of its first message, so turns are found here too. */
  entryIndexByMessageId: ReadonlyMap<string, number>
}

type ModelOptions = { retryOverlay: RetryOverlay | null; showTurnChangedFiles: boolean; groupsActivity: boolean; hasStart?: boolean }

/** Answers a function that builds the model again and again, keeping the identity of whatever did not change. */
export function createTranscriptModeller(): (messages: readonly MessageWithParts[], options: ModelOptions) => TranscriptModel {
  let last: { model: TranscriptModel; showTurnChangedFiles: boolean } | undefined
  return (messages, { retryOverlay, showTurnChangedFiles, groupsActivity, hasStart }) => {
    const previous = last?.showTurnChangedFiles === showTurnChangedFiles ? last.model : undefined
    const folded = timeStreamMetric('ui.message_list.base_display_ms', () => foldSyntheticContextMessages(withoutRepeats(messages)))
    const shown = timeStreamMetric('ui.message_list.retry_overlay_ms', () => applyRetryNotice(folded, retryOverlay))
    const projection = timeStreamMetric('ui.turns.projection_ms', () => {
      return projectTurns(shown, { showTurnChangedFiles, hasStart, previousProjection: previous?.projection })
    })
    const entries = timeStreamMetric('ui.message_list.render_entries_ms', () => {
      return buildMessageListEntries({ messages: shown, projection, groupsActivity, previous: previous?.entries })
    })
    if (entries === previous?.entries) return previous

    const turnIds = projection.turns.map(({ turnId }) => turnId)
    const entryIndexByMessageId = new Map<string, number>()
    for (const [index, entry] of entries.entries()) for (const id of messageIdsOfEntry(entry)) entryIndexByMessageId.set(id, index)
    const keptIds = previous && hasSameItems(previous.turnIds, turnIds) ? previous.turnIds : turnIds
    last = { model: { projection, entries, turnIds: keptIds, entryIndexByMessageId }, showTurnChangedFiles }
    return last.model
  }
}

/** Each id once: at its first place, in its last version. */
function withoutRepeats(messages: readonly MessageWithParts[]): readonly MessageWithParts[] {
  const byId = new Map<string, MessageWithParts>()
  for (const message of messages) byId.set(message.info.id, message)
  return byId.size === messages.length ? messages : [...byId.values()]
}

/** `hasStart`: there are no older messages. */
export function useTranscriptModel(
  messages: readonly MessageWithParts[],
  retryOverlay: RetryOverlay | null,
  hasStart: boolean,
): TranscriptModel {
  const showTurnChangedFiles = useUIStore((state) => state.showTurnChangedFiles)
  const groupsActivity = useUIStore((state) => state.activityRenderMode !== 'summary')
  const [build] = useState(createTranscriptModeller)
  return useMemo(
    () => build(messages, { retryOverlay, showTurnChangedFiles, groupsActivity, hasStart }),
    [build, messages, retryOverlay, showTurnChangedFiles, groupsActivity, hasStart],
  )
}
