/*
 * Hands a session's agent and model to the steps that bring the window in line with it. The choice
 * comes from the session record once that has a model, else from the last answer among the
 * messages. One layout effect offers each new choice to followSessionChoice and, until something
 * is resolved, also tries restoreSessionSelection. A ref remembers what is done for the current
 * pair of session and folder.
 */
import { useLayoutEffect, useRef } from 'react'
import { isAutoModelUnusable } from '../../config/models/auto-routing'
import { useConfigStore } from '../../config/config-store'
import { useRoutingStore } from '../../config/models/routing-store'
import type { MessageRecord } from '../../runtime/opencode/records'
import { isSameContent } from '../../sync/same-content'
import { useSessionHistorySnapshot, useSessionMessagesSelector } from '../../sync/sync-hooks'
import { followSessionChoice, type LatestChoice, restoreSessionSelection, settleSessionAgent } from './session-choice-steps'
import { useSessionChoice } from './use-session-selection'

function choiceOfLastAnswer(messages: readonly MessageRecord[]): LatestChoice | null {
  // Only the newest answer counts. If it lacks a provider or model the result is null, and older
  // answers are not searched.
  const answer = messages.findLast((message) => message.role === 'assistant')
  if (!answer?.providerID || !answer.modelID) return null
  return { agent: answer.agent, providerID: answer.providerID, modelID: answer.modelID, variant: answer.variant, isReported: false }
}

/** Keeps the window's agent and model in step with a session. Each of its choices is applied once, so later picks stay. */
export function useSessionChoiceSteps(sessionId: string | null, directory: string | null): void {
  const running = useSessionChoice(sessionId, directory)
  const answered = useSessionMessagesSelector(running.model ? null : sessionId, directory, choiceOfLastAnswer, isSameContent)
  const isHistoryLoaded = useSessionHistorySnapshot(sessionId, directory).resolved
  const providers = useConfigStore((state) => (state.providersLoaded && state.agentsLoaded ? state.providers : null))
  // Every folder has a choice of its own, and the store may move to the session's folder after the session is shown.
  const folder = useConfigStore((state) => state.activeDirectoryKey)
  // Both flags become one string, such as "false,true", so that the effect runs again when either
  // flips.
  const routing = [useConfigStore(isAutoModelUnusable), useRoutingStore((state) => state.autoReady)].join()
  const done = useRef<{ shown: string; choice?: string; isResolved?: boolean }>({ shown: '' })

  useLayoutEffect(() => {
    const shown = `${sessionId}|${folder}`
    // Another session or folder forgets the choice and the resolved state, so even an equal choice
    // is offered again there.
    if (done.current.shown !== shown) done.current = { shown }
    if (!sessionId || !providers?.length) return
    const { agent, model } = running
    const latest = model ? { agent, providerID: model.providerID, modelID: model.id, variant: model.variant, isReported: true } : answered
    const choice = latest ? JSON.stringify(latest) : undefined
    // A choice that is not followed isn't remembered, so the next run offers it again.
    if (latest && choice !== done.current.choice && followSessionChoice(sessionId, latest)) {
      done.current = { shown, choice, isResolved: true }
    }
    if (done.current.isResolved) return

    const outcome = restoreSessionSelection(sessionId)
    // Before the history is loaded, "nothing" may only mean that the messages are still to come.
    const hasNoPast = outcome === 'nothing' && isHistoryLoaded && !latest
    if (hasNoPast) settleSessionAgent(sessionId)
    done.current.isResolved = outcome === 'resolved' || hasNoPast
  }, [sessionId, folder, providers, running, answered, isHistoryLoaded, routing])
}
