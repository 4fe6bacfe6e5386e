import { useLayoutEffect, useMemo } from 'react'
import { useShallow } from 'zustand/react/shallow'
import { useConfigStore } from '../../config/config-store'
import type { SelectedModel } from '../../config/directory-config'
import { type SelectionState, useSelectionStore } from '../../config/choices/selection-store'
import { readWindowChoice, type SendChoice } from '../../config/choices/send-choice'
import { recognizeSentChoice } from '../../config/choices/sent-choices'
import { isAutoModelAvailable, isStaleAutoModel } from '../../config/models/auto-routing'
import { useRoutingStore } from '../../config/models/routing-store'
import { isAutoModel } from '../../contract/auto-model'
import type { LentAgent } from '../../contract/routing'
import type { SessionRecord } from '../../runtime/opencode/records'
import { listKnownSessions } from '../../sessions/lists/session-queries'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { isSameContent } from '../../sync/same-content'
import { findSession } from '../../sync/session-family'
import { useSessionRecordSelector } from '../../sync/sync-hooks'

/** What the next prompt of one chat uses. */
export type ComposerSelection = { agent?: string; model: SelectedModel | null; variant?: string }

type Running = Partial<Pick<SessionRecord, 'agent' | 'model'>>

const pickChoice = (session: SessionRecord | undefined): Running => ({ agent: session?.agent, model: session?.model })

/** The agent that the automatic model lends a session for one prompt is not the session's own. */
function withOwnAgent(running: Running, lent: LentAgent | undefined): Running {
  return lent && running.agent === lent.agent ? { ...running, agent: lent.own } : running
}

/** The agent and model that a session goes on with. */
export function useSessionChoice(sessionId: string | null | undefined, directory: string | null | undefined): Running {
  const running = useSessionRecordSelector(sessionId, directory, pickChoice, isSameContent)
  const lent = useRoutingStore(({ lentAgents }) => (sessionId ? lentAgents[sessionId] : undefined))
  return useMemo(() => withOwnAgent(running, lent), [running, lent])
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

/** Until the server has said so, nobody knows whether the agent of a session with the automatic model is its own. */
export function isOwnAgentUnknown(sessionId: string): boolean {
  const { providerId = '', modelId = '' } = useSelectionStore.getState().getSessionModelSelection(sessionId) ?? {}
  return isAutoModel(providerId, modelId) && !isStaleAutoModel(providerId, modelId) && !isAutoModelAvailable()
}

/** What is picked from now on stays, also when the session comes to the front, until somebody switches its agent elsewhere. */
function useFollowedAgent(sessionId: string | null | undefined, agent: string | undefined): void {
  const isAutoReady = useRoutingStore(({ autoReady }) => autoReady)
  useLayoutEffect(() => {
    if (!sessionId || !agent || isOwnAgentUnknown(sessionId)) return
    recognizeSentChoice(sessionId, { agent })
    useSelectionStore.getState().followSessionAgent(sessionId, agent)
  }, [sessionId, agent, isAutoReady])
}

/** For a composer that does not follow the window's choice. */
export function useSessionSelection(options: {
  enabled: boolean
  sessionId?: string | null
  directory?: string | null
}): ComposerSelection | null {
  const sessionId = options.enabled ? options.sessionId : null
  const running = useSessionChoice(sessionId, options.directory)
  useFollowedAgent(sessionId, running.agent)
  const { agent, providerID, modelID, variant } = useSelectionStore(
    useShallow((selections) => (sessionId ? pickSelection(selections, sessionId, running) : {})),
  )
  return useMemo(() => {
    return sessionId ? { agent, model: providerID && modelID ? { providerId: providerID, modelId: modelID } : null, variant } : null
  }, [sessionId, agent, providerID, modelID, variant])
}

/** Until then the main composer shows what the session's folder would begin with. */
export function isSessionChoiceReady(sessionId: string): boolean {
  const { providersLoaded, agentsLoaded } = useConfigStore.getState()
  return providersLoaded && agentsLoaded && findSession(sessionId) !== undefined
}

/** What the user picked for a session, else what it runs with. Null: nobody knows. */
export function readSessionChoice(sessionId: string): SendChoice | null {
  const running = listKnownSessions().find(({ id }) => id === sessionId) ?? {}
  const own = withOwnAgent(running, useRoutingStore.getState().lentAgents[sessionId])
  const { providerID, modelID, ...others } = pickSelection(useSelectionStore.getState(), sessionId, own)
  return providerID && modelID ? { ...others, providerID, modelID } : null
}

/** What stands in the composer of a chat, also where none shows it; null: in that of the main column. */
export function readChatChoice(sessionId: string | null): SendChoice | null {
  const own = sessionId === null ? null : readSessionChoice(sessionId)
  const ofWindow = readWindowChoice()
  return sessionId === useSessionUiStore.getState().currentSessionId ? (ofWindow ?? own) : (own ?? ofWindow)
}
