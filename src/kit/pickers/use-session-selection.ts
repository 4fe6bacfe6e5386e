import { useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import type { SelectedModel } from '../../config/directory-config'
import { type SelectionState, useSelectionStore } from '../../config/choices/selection-store'
import type { SendChoice } from '../../config/choices/send-choice'
import type { SessionRecord } from '../../runtime/opencode/records'
import { listKnownSessions } from '../../sessions/lists/session-queries'
import { isSameContent } from '../../sync/same-content'
import { useSessionRecordSelector } from '../../sync/sync-hooks'

/** What the next prompt of one chat uses. */
export type ComposerSelection = { agent?: string; model: SelectedModel | null; variant?: string }

type Running = Partial<Pick<SessionRecord, 'agent' | 'model'>>

const pickChoice = (session: SessionRecord | undefined): Running => ({ agent: session?.agent, model: session?.model })

/** The agent and model that a session runs with now. */
export function useSessionChoice(sessionId: string | null | undefined, directory: string | null | undefined) {
  return useSessionRecordSelector(sessionId, directory, pickChoice, isSameContent)
}

/** What the user picked for a session, else what that runs with. */
function pickSelection(selections: SelectionState, sessionId: string, running: Running): Partial<SendChoice> {
  const saved = selections.getSessionModelSelection(sessionId)
  const agent = selections.getSessionAgentSelection(sessionId) || running.agent
  const providerID = saved?.providerId ?? running.model?.providerID
  const modelID = saved?.modelId ?? running.model?.id
  const chosen = providerID && modelID ? selections.getAgentModelVariantForSession(sessionId, agent ?? '', providerID, modelID) : undefined
  const isRunning = running.model?.providerID === providerID && running.model?.id === modelID
  return { agent, providerID, modelID, variant: chosen === undefined && isRunning ? running.model?.variant : (chosen ?? undefined) }
}

/** For a composer that does not follow the window's choice. */
export function useSessionSelection(options: {
  enabled: boolean
  sessionId?: string | null
  directory?: string | null
}): ComposerSelection | null {
  const sessionId = options.enabled ? options.sessionId : null
  const running = useSessionChoice(sessionId, options.directory)
  const { agent, providerID, modelID, variant } = useSelectionStore(
    useShallow((selections) => (sessionId ? pickSelection(selections, sessionId, running) : {})),
  )
  return useMemo(() => {
    return sessionId ? { agent, model: providerID && modelID ? { providerId: providerID, modelId: modelID } : null, variant } : null
  }, [sessionId, agent, providerID, modelID, variant])
}

/** For a message that no composer sends. Null: nobody knows. */
export function readSessionChoice(sessionId: string): SendChoice | null {
  const session = listKnownSessions().find(({ id }) => id === sessionId)
  const { providerID, modelID, ...others } = pickSelection(useSelectionStore.getState(), sessionId, session ?? {})
  return providerID && modelID ? { ...others, providerID, modelID } : null
}
