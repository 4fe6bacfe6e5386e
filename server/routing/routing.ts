import type { ModelInfo, PermissionRequest, SessionInfo } from '@opencode/client'
import { join } from 'node:path'
import { z } from 'zod'
import type { RoutingDecision } from '../../src/contract/events'
import { lentAgent, type LentAgent, type RoutingAnswer, type RoutingCategory } from '../../src/contract/routing'
import { askOpenCode, readOpenCodeData, sessionPath } from '../opencode/ask-opencode'
import { assertAgentExists, assertReceiver, hasAgent, MissingProviderError } from '../opencode/sessions/receivers'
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
  /** Switches a routed session to the model and agent that fit this prompt. The agent is lent to it: the next prompt brings back its own. */
  routePrompt(sessionId: string, text: string): Promise<void>
  /** Somebody has chosen an agent for the session, which is its own from now on. */
  noteAgent(sessionId: string): Promise<void>
  /** The categories that name the agent follow it. `isMeant` is asked only where there are any. */
  renameAgent(name: string, newName: string, isMeant: () => Promise<boolean>): Promise<void>
  /** Before something goes on that names no agent. */
  returnAgent(sessionId: string): Promise<void>
  /** Rejects with a sentence for the user when there is no verdict. */
  checkSafety(request: PermissionRequest): Promise<SafetyVerdict>
}

export type RoutingDesk = Routing & {
  file: RoutingFile
  readState(): Promise<Pick<RoutingAnswer, 'autoReady' | 'classifier'>>
  /** Tells the windows that the settings have changed. */
  announce(): Promise<void>
  classifier: Classifier
  /** By session. */
  lentAgents(): Record<string, LentAgent>
}

type Needs = Pick<Services, 'environment' | 'openCode' | 'settings' | 'notices' | 'log'>

/** Chooses the model for each prompt of the sessions that were switched to the automatic one, and has requests judged. */
export async function openRouting(services: Needs): Promise<RoutingDesk> {
  const {
    environment: { dataDirectory },
    openCode,
    notices,
    log,
  } = services
  const [file, routed, lent] = await Promise.all([
    openRoutingFile(dataDirectory),
    JsonFile.open<string[]>(join(dataDirectory, 'routed-sessions.json'), [], z.array(z.string()).parse),
    JsonFile.open<Record<string, LentAgent>>(join(dataDirectory, 'lent-agents.json'), {}, z.record(z.string(), lentAgent).parse),
  ])
  const classifier = new Classifier(services, file)
  const post = (sessionId: string, call: string, body: object) =>
    askOpenCode(openCode, `${sessionPath(sessionId)}/${call}`, { method: 'POST', body })

  const readState: RoutingDesk['readState'] = async () => {
    const state = await classifier.state()
    const { enabled, fallback, categories } = file.value.config
    const hasChoice = categories.filter((category) => category.enabled).length >= 2
    return { autoReady: enabled && fallback !== null && hasChoice && state.effective !== null, classifier: state }
  }

  async function announce(): Promise<void> {
    notices.publish('morvalen:routing.updated', { available: true, autoReady: (await readState()).autoReady })
  }

  function setRouted(sessionId: string, isRouted: boolean): Promise<void> {
    return routed.change((ids) => {
      if (ids.includes(sessionId) === isRouted) return ids
      return isRouted ? [...ids, sessionId] : ids.filter((id) => id !== sessionId)
    })
  }

  async function setLent(sessionId: string, agent: LentAgent | null): Promise<void> {
    const isSettled = !agent && sessionId in lent.value
    await lent.change((all) => {
      const { [sessionId]: former, ...others } = all
      return agent ? { ...others, [sessionId]: agent } : former ? others : all
    })
    // All windows take it for a lent one until they hear of it.
    if (isSettled) notices.publish('morvalen:routing.agent-settled', { sessionId })
  }

  openCode.onEvent(({ type, data }) => {
    if (type !== 'session.deleted') return
    const id = String(data.sessionID)
    Promise.all([setRouted(id, false), setLent(id, null)]).catch((error) =>
      log.warn('routing', 'A deleted session could not be forgotten', error),
    )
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

  async function returnAgent(sessionId: string): Promise<void> {
    const { own } = lent.value[sessionId] ?? {}
    if (!own) return
    const { location } = await readOpenCodeData<SessionInfo>(openCode, sessionPath(sessionId), null)
    await assertAgentExists(openCode, location.directory, own)
    await post(sessionId, 'agent', { agent: own })
    await setLent(sessionId, null)
  }

  return {
    file,
    classifier,
    readState,
    announce,
    setRouted,
    isRouted: (sessionId) => routed.value.includes(sessionId),

    lentAgents: () => lent.value,
    noteAgent: (sessionId) => setLent(sessionId, null),

    async renameAgent(name, newName, isMeant) {
      if (!file.value.config.categories.some(({ agent }) => agent === name) || !(await isMeant())) return
      await file.change(({ config, ...stored }) => {
        const categories = config.categories.map((category) => (category.agent === name ? { ...category, agent: newName } : category))
        return { ...stored, config: { ...config, categories } }
      })
      await announce()
    },

    returnAgent,

    async routePrompt(sessionId, text) {
      const { fallback } = file.value.config
      // Without a fallback there is nothing to choose from, and the session keeps its model.
      if (!fallback) await returnAgent(sessionId)
      const session = await readOpenCodeData<SessionInfo>(openCode, sessionPath(sessionId), null)
      if (!fallback) return assertReceiver(openCode, session)
      const { directory } = session.location
      const [category, models] = await Promise.all([findCategory(text), readOpenCodeData<ModelInfo[]>(openCode, '/api/model', directory)])
      const wishes = [category?.model ? { model: category.model, variant: category.variant } : fallback, fallback]
      const choice = wishes.find(({ model }) =>
        models.some(({ providerID, id }) => providerID === model.providerID && id === model.modelID),
      )
      if (!choice) throw new MissingProviderError()
      const { model, variant } = choice

      const own = lent.value[sessionId]?.own ?? session.agent
      const given = category?.agent && (await hasAgent(openCode, directory, category.agent)) ? category.agent : null
      if (!given) await assertAgentExists(openCode, directory, own)
      await setLent(sessionId, given && own && given !== own ? { agent: given, own } : null)
      // First of all: else a window would take the agent that the session is switched to for a choice of its user.
      const decision: RoutingDecision = { sessionId, categoryId: category?.id ?? null, model, variant, agent: given, ownAgent: own ?? null }
      notices.publish('morvalen:routing.decision', decision)
      await post(sessionId, 'model', { model: { providerID: model.providerID, id: model.modelID, variant: variant ?? undefined } })
      const agent = given ?? own
      if (agent && agent !== session.agent) await post(sessionId, 'agent', { agent })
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
