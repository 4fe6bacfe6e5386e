/*
 * Works out how full the context of the current session is, from its messages, its record and the
 * configured models. The messages pass through measure, which yields the tokens and the model that
 * answered; that model then helps to find the limits. Everything is read through store hooks, so
 * the result follows the session, a revert and the configuration.
 */
import { useCallback } from 'react'
import { sumCost, useIsFamilyComplete, useSessionFamily } from '../../chat/work-status/session-family'
import { getCurrentModel, selectProvidersForDirectory } from '../../config/config-reads'
import { type ConfigState, useConfigStore } from '../../config/config-store'
import { findProviderModel } from '../../config/models/provider-records'
import type { MessageRecord, SessionRecord } from '../../runtime/opencode/records'
import { useRevertMarker } from '../../sessions/sending/revert-marker'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import type { ChildStoreState } from '../../sync/directories/child-store'
import { measureMessageContext } from '../../sync/messages/message-context'
import { visibleMessages } from '../../sync/messages/message-order'
import { isSameContent } from '../../sync/same-content'
import { useSessionMessagesSelector, useSessionRecordSelector } from '../../sync/sync-hooks'

export type SessionContext = {
  /** Null after a compaction, until the next answer. */
  usedTokens: number | null
  /** Null: nobody knows how much the model takes. */
  limit: number | null
  /** How long an answer may be. Null: nobody knows. */
  outputLimit: number | null
  /** In US dollars, with that of its subagents. Null: OpenCode reports none. */
  cost: number | null
}

/**
 * The model is that of the last assistant message up to and including the measured one; later
 * messages don't count. Any state but "measured" gives null tokens, yet still a result.
 */
function measure(messages: readonly MessageRecord[]) {
  const context = measureMessageContext(messages)
  if (!context) return null
  const answer = messages.slice(0, context.index + 1).findLast((message) => message.role === 'assistant')
  return { usedTokens: context.state === 'measured' ? context.totalTokens : null, providerId: answer?.providerID, modelId: answer?.modelID }
}

const selectModel = (session: SessionRecord | undefined) => session?.model

/** How full the context of the window's session is. Null before the first answer. */
export function useContextUsage(): SessionContext | null {
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const directory = useSessionUiStore((state) => state.currentSessionDirectory)
  const revertPoint = useRevertMarker(sessionId, directory)
  // The callback changes with the session or the revert point, so messages that a revert hides
  // stop counting at once. Without a store state or session, the messages are measured as they
  // come.
  const select = useCallback(
    (messages: readonly MessageRecord[], state: ChildStoreState | undefined) => {
      return measure(state && sessionId ? visibleMessages(state, sessionId, revertPoint) : messages)
    },
    [sessionId, revertPoint],
  )
  const measured = useSessionMessagesSelector(sessionId, directory, select, isSameContent)
  const totalCost = sumCost(useSessionFamily(sessionId ?? ''))
  // The hook stands first so that it runs on every render; behind totalCost it would be skipped at
  // times. An incomplete family gives null, and so does a sum of 0.
  const cost = (useIsFamilyComplete() && totalCost) || null
  const model = useSessionRecordSelector(sessionId, directory, selectModel, isSameContent)
  // Tries the session's model, then the one that last answered, then the current choice. A limit
  // of 0 counts as unknown: 0, then 200,000 gives 200,000. Each kind is searched separately, so
  // the two limits may come from different models.
  const readLimit = (kind: 'context' | 'output') => (state: ConfigState) => {
    const providers = selectProvidersForDirectory(state, directory)
    const candidates = [
      findProviderModel(providers, model?.providerID, model?.id),
      findProviderModel(providers, measured?.providerId, measured?.modelId),
      getCurrentModel(state),
    ]
    return candidates.map((candidate) => candidate?.limit[kind]).find(Boolean) ?? null
  }
  const limit = useConfigStore(readLimit('context'))
  const outputLimit = useConfigStore(readLimit('output'))
  return measured && { usedTokens: measured.usedTokens, limit, outputLimit, cost }
}
