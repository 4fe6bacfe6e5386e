import {
  classifierChoice,
  classifierEndpointDraft,
  classifierTest,
  type ClassifierTestResult,
  type RoutingAnswer,
  routingConfig,
} from '../../src/contract/routing'
import { fileCall } from '../files/file-failures'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import type { Room } from '../services'
import { registerComputedSetting } from '../settings/settings-answer'
import { classify, type Way, wayToEndpoint } from './classifier'
import type { ClassifierFailure } from './classifier-failure'
import { completeDraft } from './custom-endpoint'
import { categoryQuestion } from './questions'
import { builtInCategories, type StoredRouting } from './routing-file'

const path = '/api/morvalen/routing'

/** After these other providers may have credentials. */
const providerEvents = ['server.connected', 'provider.updated', 'model.updated', 'credential.updated', 'credential.switched']

/** The user's categories, and how the classifier is reached. */
export const routingRoom: Room<'routing'> = ({ http }, services) => {
  const { file, classifier, readState, announce, lentAgents } = services.routing
  registerComputedSetting('routingFeatureAvailable', () => true)

  async function describe(): Promise<RoutingAnswer> {
    const state = await readState()
    const { config, endpoint } = file.value
    return {
      ...state,
      available: true,
      config,
      builtins: builtInCategories,
      customEndpoint: endpoint && { url: endpoint.url, model: endpoint.model, keyPresent: Boolean(endpoint.key), pinned: false },
      enterpriseMode: Boolean(services.environment.policy),
      lentAgents: lentAgents(),
    }
  }

  async function save(change: (stored: StoredRouting) => Partial<StoredRouting>): Promise<Response> {
    await file.change((stored) => ({ ...stored, ...change(stored) }))
    await announce()
    return answerJson(await describe())
  }

  services.openCode.onEvent(({ type }) => {
    if (providerEvents.includes(type) && file.value.source !== 'off') void announce()
  })

  http.get(path, async () => answerJson(await describe()))

  http.put(
    `${path}/config`,
    fileCall(async ({ req }) => {
      const config = await readBody(req.raw, routingConfig)
      return save(() => ({ config }))
    }),
  )

  http.put(
    `${path}/classifier`,
    fileCall(async ({ req }) => {
      const { source } = await readBody(req.raw, classifierChoice)
      return save(() => ({ source }))
    }),
  )

  http.put(
    `${path}/custom-endpoint`,
    fileCall(async ({ req }) => {
      const draft = await readBody(req.raw, classifierEndpointDraft)
      return save(({ endpoint }) => ({ endpoint: completeDraft(draft, endpoint) }))
    }),
  )
  http.delete(
    `${path}/custom-endpoint`,
    fileCall(() => save(() => ({ endpoint: null }))),
  )

  http.post(`${path}/test`, async ({ req }) => {
    const { endpoint } = await readBody(req.raw, classifierTest)
    return answerJson(await tryOut(endpoint ? wayToEndpoint(completeDraft(endpoint, file.value.endpoint)) : await classifier.findWay()))
  })
}

async function tryOut(way: Way | null): Promise<ClassifierTestResult> {
  if (!way) return { ok: false, source: null, reason: 'unavailable' }
  const begin = performance.now()
  return classify(way, categoryQuestion(builtInCategories, 'Correct the spelling in the first line of the README.')).then(
    () => ({ ok: true, source: way.source, model: way.model, ms: Math.round(performance.now() - begin) }),
    ({ trouble }: ClassifierFailure) => ({ ok: false, source: way.source, ...trouble }),
  )
}
