import { create } from 'zustand'
import type { AppEvents, RoutingDecision } from '../../contract/events'
import type { ClassifierEndpointDraft, ClassifierSource, ClassifierTestResult, RoutingAnswer, RoutingConfig } from '../../contract/routing'
import { withCode } from '../../lib/error-code'
import { isRecord } from '../../lib/is-record'
import { captureRuntime } from '../../runtime/runtime-guard'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { explainFailure } from '../../sessions/describe-failure'
import { followEvent } from '../../sync/events/event-followers'
import { withoutKeys } from '../../sync/same-content'
import { requestConfig } from '../config-requests'

// The server can choose the model for each prompt. A classifier sorts the prompts, and also judges permission requests.

export type HeldPermission = AppEvents['morvalen:routing.permission-held']

/** What the server says; no configuration before it has said anything. */
type ServerFields = Omit<RoutingAnswer, 'config'> & { config: RoutingConfig | null }

export type RoutingState = ServerFields & {
  loaded: boolean
  /** Empty: the last load did not fail. */
  loadError: string
  /** The model that each session's last prompt went to, by session. */
  decisions: Readonly<Record<string, RoutingDecision>>
  /** Permission requests that the safety check left to the user, by request. */
  held: Readonly<Record<string, HeldPermission>>

  load(): Promise<void>
  /** Forgets everything of the server before. */
  resetForRuntime(): void
  /** Notices were missed: which model and agent a session was given is not known until the server has said so again. */
  reload(): Promise<void>
  applyAvailability(notice: AppEvents['morvalen:routing.updated']): void
  recordDecision(decision: RoutingDecision): void
  forgetDecision(sessionId: string): void
  forgetLentAgent(sessionId: string): void
  holdPermission(held: HeldPermission): void
  releasePermission(permissionId: string): void

  // Each fails with an error whose message is for the user.
  saveConfig(config: RoutingConfig): Promise<void>
  setClassifierSource(source: ClassifierSource | 'off'): Promise<void>
  setCustomEndpoint(endpoint: ClassifierEndpointDraft): Promise<void>
  clearCustomEndpoint(): Promise<void>
  /** A classifier that refuses is a result, not a failure. */
  testClassifier(endpoint?: ClassifierEndpointDraft): Promise<ClassifierTestResult>
}

type Fields = ServerFields & Pick<RoutingState, 'loaded' | 'loadError' | 'decisions' | 'held'>

const nothingKnown: Fields = {
  available: false,
  autoReady: false,
  config: null,
  builtins: [],
  classifier: null,
  customEndpoint: null,
  enterpriseMode: false,
  loaded: false,
  loadError: '',
  decisions: {},
  held: {},
  lentAgents: {},
}

export const useRoutingStore = create<RoutingState>()((set, get) => ({
  ...nothingKnown,

  async load() {
    const runtime = captureRuntime()
    try {
      await updateFromServer('GET', '')
    } catch (error) {
      if (runtime.isCurrent()) set({ loadError: explainFailure(error) })
    }
  },
  resetForRuntime: () => set(nothingKnown),
  reload() {
    set({ loaded: false, autoReady: false, decisions: {} })
    return get().load()
  },
  applyAvailability({ available, autoReady }) {
    set({ available, autoReady })
    // Somebody changed the settings: a page that shows the old ones would write them back.
    if (get().loaded || get().loadError) void get().load()
  },
  recordDecision: (decision) =>
    set(({ decisions, lentAgents }) => {
      const { sessionId, agent, ownAgent: own } = decision
      const others = withoutKeys(lentAgents, [sessionId])
      return {
        decisions: { ...decisions, [sessionId]: decision },
        lentAgents: agent && own && agent !== own ? { ...others, [sessionId]: { agent, own } } : others,
      }
    }),
  forgetDecision: (sessionId) => set(({ decisions }) => ({ decisions: withoutKeys(decisions, [sessionId]) })),
  forgetLentAgent: (sessionId) => set(({ lentAgents }) => ({ lentAgents: withoutKeys(lentAgents, [sessionId]) })),
  holdPermission: (permission) => set(({ held }) => ({ held: { ...held, [permission.permissionId]: permission } })),
  releasePermission: (permissionId) => set(({ held }) => ({ held: withoutKeys(held, [permissionId]) })),

  saveConfig: (config) => updateFromServer('PUT', '/config', config),
  setClassifierSource: (source) => updateFromServer('PUT', '/classifier', { source }),
  setCustomEndpoint: (endpoint) => updateFromServer('PUT', '/custom-endpoint', endpoint),
  clearCustomEndpoint: () => updateFromServer('DELETE', '/custom-endpoint'),
  async testClassifier(endpoint) {
    const body = endpoint ? { endpoint } : {}
    return (await requestConfig('/api/morvalen/routing/test', { method: 'POST', body })) as ClassifierTestResult
  },
}))

let newestRequest = 0
let newestAnswer = 0

/** Every call but the test answers the whole state. An answer that was overtaken by a later one's says nothing any more. */
async function updateFromServer(method: string, path: string, body?: object): Promise<void> {
  newestRequest += 1
  const request = newestRequest
  const answer = await requestConfig(`/api/morvalen/routing${path}`, { method, body })
  if (!isRecord(answer)) throw withCode(new Error('The server did not answer with the routing settings'), 'unusable-answer')
  if (request < newestAnswer) return
  newestAnswer = request
  useRoutingStore.setState({ ...(answer as RoutingAnswer), loaded: true, loadError: '' })
}

registerRuntimeReset('caches', () => useRoutingStore.getState().resetForRuntime())
followEvent('permission.replied', ({ requestID }) => useRoutingStore.getState().releasePermission(requestID))
