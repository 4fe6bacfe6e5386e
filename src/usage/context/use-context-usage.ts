import { sumCost, useIsFamilyComplete, useSessionFamily } from '../../chat/work-status/session-family'
import { findProviderModel } from '../../config/models/provider-records'
import { selectProvidersForDirectory } from '../../config/config-reads'
import { useConfigStore } from '../../config/config-store'
import type { MessageRecord } from '../../runtime/opencode/records'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { measureMessageContext } from '../../sync/messages/message-context'
import { isSameContent } from '../../sync/same-content'
import { useSessionMessagesSelector } from '../../sync/sync-hooks'

export type SessionContext = {
  /** Null after a compaction, until the next answer. */
  usedTokens: number | null
  /** Null: nobody knows how much the model takes. */
  limit: number | null
  /** In US dollars, with that of its subagents. Null: OpenCode reports none. */
  cost: number | null
}

type Measured = { usedTokens: number | null; providerId?: string; modelId?: string }

function measure(messages: readonly MessageRecord[]): Measured | null {
  const context = measureMessageContext(messages)
  if (!context) return null
  const answer = messages.slice(0, context.index + 1).findLast((message) => message.role === 'assistant')
  return { usedTokens: context.state === 'measured' ? context.totalTokens : null, providerId: answer?.providerID, modelId: answer?.modelID }
}

/** How full the context of the window's session is. Null before the first answer. */
export function useContextUsage(): SessionContext | null {
  const sessionId = useSessionUiStore((state) => state.currentSessionId)
  const directory = useSessionUiStore((state) => state.currentSessionDirectory)
  const measured = useSessionMessagesSelector(sessionId, directory, measure, isSameContent)
  const totalCost = sumCost(useSessionFamily(sessionId ?? ''))
  const cost = (useIsFamilyComplete() && totalCost) || null
  const limit = useConfigStore((state) => {
    return findProviderModel(selectProvidersForDirectory(state, directory), measured?.providerId, measured?.modelId)?.limit.context || null
  })
  return measured && { usedTokens: measured.usedTokens, limit, cost }
}
