import type { PermissionRequest } from '@opencode/client'
import { join } from 'node:path'
import { z } from 'zod'
import type { RoutingDecision } from '../../src/contract/events'
import type { RoutingCategory } from '../../src/contract/routing'
import { askOpenCode, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import type { Services } from '../services'
import { JsonFile } from '../storage/json-file'
import { Classifier, classify } from './classifier'
import { categoryQuestion, safetyQuestion } from './questions'
import { openRoutingFile, type RoutingFile } from './routing-file'

/** `score` goes from 0 to 1; `kind` names the risk in a few words. */
export type SafetyVerdict = { isHarmless: boolean; score: number; kind: string }

/** What the other rooms know of the automatic model and the safety check. */
export type Routing = {
  /** The session was switched to the automatic model, or to a real one. */
  setRouted(sessionId: string, isRouted: boolean): Promise<void>
  isRouted(sessionId: string): boolean
  /** Switches a routed session to the model and agent that fit this prompt. */
  routePrompt(sessionId: string, text: string): Promise<void>
  /** Rejects with a sentence for the user when there is no verdict. */
  checkSafety(request: PermissionRequest): Promise<SafetyVerdict>
}

export type RoutingDesk = Routing & { file: RoutingFile; classifier: Classifier }

type Needs = Pick<Services, 'environment' | 'openCode' | 'settings' | 'notices' | 'log'>

/** Chooses the model for each prompt of the sessions that were switched to the automatic one, and has requests judged. */
export async function openRouting(services: Needs): Promise<RoutingDesk> {
  const {
    environment: { dataDirectory },
    openCode,
    notices,
    log,
  } = services
  const [file, routed] = await Promise.all([
    openRoutingFile(dataDirectory),
    JsonFile.open<string[]>(join(dataDirectory, 'routed-sessions.json'), [], z.array(z.string()).parse),
  ])
  const classifier = new Classifier(services, file)

  function setRouted(sessionId: string, isRouted: boolean): Promise<void> {
    return routed.change((ids) => {
      if (ids.includes(sessionId) === isRouted) return ids
      return isRouted ? [...ids, sessionId] : ids.filter((id) => id !== sessionId)
    })
  }

  openCode.onEvent(({ type, data }) => {
    if (type !== 'session.deleted') return
    setRouted(String(data.sessionID), false).catch((error) => log.warn('routing', 'A deleted session could not be forgotten', error))
  })

  /** None: the fallback. A classifier that fails costs no prompt. */
  async function findCategory(text: string): Promise<RoutingCategory | undefined> {
    const { enabled, categories } = file.value.config
    const offered = categories.filter((category) => category.enabled)
    if (!enabled || offered.length === 0 || !text.trim()) return undefined
    const id = await classify(await classifier.findWay(), categoryQuestion(offered, text)).catch((error: Error) => {
      log.warn('routing', `A prompt goes to the fallback model. ${error.message}`)
    })
    return offered.find((category) => category.id === id)
  }

  return {
    file,
    classifier,
    setRouted,
    isRouted: (sessionId) => routed.value.includes(sessionId),

    async routePrompt(sessionId, text) {
      const { fallback } = file.value.config
      // Without a fallback there is nothing to choose from, and the session keeps its model.
      if (!fallback) return
      const category = await findCategory(text)
      const { model, variant } = category?.model ? { model: category.model, variant: category.variant } : fallback
      const decision: RoutingDecision = { sessionId, categoryId: category?.id ?? null, model, variant, agent: category?.agent ?? null }
      const post = (call: string, body: object) => askOpenCode(openCode, `${sessionPath(sessionId)}/${call}`, { method: 'POST', body })
      await post('model', { model: { providerID: model.providerID, id: model.modelID, variant: variant ?? undefined } })
      if (decision.agent) await post('agent', { agent: decision.agent })
      notices.publish('morvalen:routing.decision', decision)
    },

    async checkSafety(request) {
      const [way, { location }] = await Promise.all([
        classifier.findWay(),
        readOpenCodeData<{ location: { directory: string } }>(openCode, sessionPath(request.sessionID), null),
      ])
      return classify(way, safetyQuestion(request, location.directory))
    },
  }
}
