import { useMemo } from 'react'
import type { SelectedModel } from '../../config/directory-config'
import { useSelectionStore } from '../../config/choices/selection-store'
import type { SessionRecord } from '../../runtime/opencode/records'
import { isSameContent } from '../../sync/same-content'
import { useSessionRecordSelector } from '../../sync/sync-hooks'

/** What the next prompt of one chat uses. */
export type ComposerSelection = { agent?: string; model: SelectedModel | null; variant?: string }

const pickChoice = (session: SessionRecord | undefined) => ({ agent: session?.agent, model: session?.model })

/** The agent and model that a session runs with now. */
export function useSessionChoice(sessionId: string | null | undefined, directory: string | null | undefined) {
  return useSessionRecordSelector(sessionId, directory, pickChoice, isSameContent)
}

/** For a composer that does not follow the window's choice: what the user picked for its session, else what that runs with. */
export function useSessionSelection(options: {
  enabled: boolean
  sessionId?: string | null
  directory?: string | null
}): ComposerSelection | null {
  const sessionId = options.enabled ? options.sessionId : null
  const running = useSessionChoice(sessionId, options.directory)
  const savedModel = useSelectionStore((state) => (sessionId ? state.getSessionModelSelection(sessionId) : null))
  const agent = useSelectionStore((state) => sessionId && state.getSessionAgentSelection(sessionId)) || running.agent
  const providerId = savedModel?.providerId ?? running.model?.providerID
  const modelId = savedModel?.modelId ?? running.model?.id
  const savedVariant = useSelectionStore((state) => {
    return sessionId && providerId && modelId
      ? state.getAgentModelVariantForSession(sessionId, agent ?? '', providerId, modelId)
      : undefined
  })
  const isRunning = running.model?.providerID === providerId && running.model?.id === modelId
  const variant = savedVariant === undefined && isRunning ? running.model?.variant : (savedVariant ?? undefined)
  return useMemo(() => {
    return sessionId ? { agent, model: providerId && modelId ? { providerId, modelId } : null, variant } : null
  }, [sessionId, agent, providerId, modelId, variant])
}
