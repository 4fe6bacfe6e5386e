/*
 * Generates one text with a small model and tells whether there is such a model. A request is
 * first resolved to a directory, whose callable models are then listed anew. From these
 * chooseModel takes one by a fixed order of preference, and generateWith sends the prompt to it.
 * askFirstReachable ties the two together: when the model's provider is not known to OpenCode, it
 * leaves that provider out and chooses again. Nothing is kept between requests.
 */
import type { ModelInfo } from '@opencode/client'
import { type SmallModelAnswer, type SmallModelRequest, smallModelRequest } from '../../../src/contract/config'
import { readSetting } from '../../../src/contract/settings'
import { spaceIdOfDirectory } from '../../../src/contract/space-folders'
import { fileCall } from '../../files/file-failures'
import { answerJson } from '../../http/answer-json'
import { readBody } from '../../http/body'
import { requestDirectory } from '../../http/directory'
import { HttpFailure } from '../../http/failure'
import { askOpenCode, readOpenCodeData } from '../../opencode/ask-opencode'
import { generatePath, newerGeneratePath } from '../../opencode/experimental-calls'
import type { OpenCodeLink } from '../../opencode/link/open-code-link'
import type { Room, Services } from '../../services'
import type { SettingsFile } from '../../settings/settings-file'
import { readTarget } from '../places'

/** OpenCode's own provider has models that cost nothing. */
const zenProvider = 'opencode'
/**
 * Taken before other free models if it is listed; without it the first free one will do.
 */
const usualFreeModel = 'big-pickle'

const longestGeneration = 120_000
const noSmallModel = 'There is no model for small tasks.'

/** One text from a small model, without tools, history or a session. */
export const smallModelRoom: Room = ({ http }, { openCode, settings, workspace }) => {
  /** An isolated space has models of its own. */
  const readFolder = async (request: Request) => {
    const directory = requestDirectory(request)
    return spaceIdOfDirectory(directory) === null ? (await readTarget(request, workspace)).directory : directory
  }

  http.get(
    '/api/small-model',
    fileCall(async (context) => {
      const directory = await readFolder(context.req.raw)
      const models = await listCallableModels(openCode, directory)
      // A provider appears once for each of its models, so the set removes the repetitions.
      const authenticatedProviders = [...new Set(models.map(({ providerID }) => providerID))]
      return answerJson({ available: models.length > 0, authenticatedProviders } satisfies SmallModelAnswer)
    }),
  )

  http.post(
    '/api/small-model/generate',
    fileCall(async (context) => {
      const directory = await readFolder(context.req.raw)
      const request = await readBody(context.req.raw, smallModelRequest)
      // The signal of the request goes along, so generating stops when the caller leaves.
      return answerJson(await generateWithSmallModel({ openCode, settings }, request, directory, context.req.raw.signal))
    }),
  )
}

export async function generateWithSmallModel(
  { openCode, settings }: Pick<Services, 'openCode' | 'settings'>,
  request: SmallModelRequest,
  directory: string | null,
  stopped: AbortSignal,
): Promise<{ text: string }> {
  // One limit of two minutes covers all attempts together; a second provider gets what the first
  // has left.
  const signal = AbortSignal.any([stopped, AbortSignal.timeout(longestGeneration)])
  const text = await askFirstReachable(
    await listCallableModels(openCode, directory),
    (models) => chooseModel(models, request, settings),
    (model) => generateWith(openCode, model, request, directory, signal),
  )
  if (text === null) throw new HttpFailure(404, noSmallModel, { code: 'small-model-unavailable' })
  return { text }
}

/**
 * Asks the model that `choose` takes. OpenCode generates without the project's configuration, and nothing else may name the model's
 * provider: then one of another provider is asked. Null when there is none.
 */
export async function askFirstReachable<Answer>(
  models: readonly ModelInfo[],
  choose: (models: readonly ModelInfo[]) => ModelInfo | undefined,
  ask: (model: ModelInfo) => Promise<Answer>,
): Promise<Answer | null> {
  const model = choose(models)
  if (!model) return null
  try {
    // The await is needed: without it a rejected promise would leave this function without passing
    // the catch.
    return await ask(model)
  } catch (error) {
    // Only a 404 leads to another provider. Other failures go to the caller, and so does a stop or
    // the end of the time.
    if (!(error instanceof HttpFailure) || error.status !== 404) throw error
    // The whole provider is left out, so the list gets shorter with every round and the recursion
    // ends. A model named in the request is then no longer found, and no other takes its place.
    const others = models.filter(({ providerID }) => providerID !== model.providerID)
    return askFirstReachable(others, choose, ask)
  }
}

export async function generateWith(
  openCode: OpenCodeLink,
  { providerID, id }: ModelInfo,
  { system, prompt }: Pick<SmallModelRequest, 'system' | 'prompt'>,
  directory: string | null,
  signal: AbortSignal,
): Promise<string> {
  // The call takes a single text, so the system prompt goes in front of the prompt. An empty one
  // is left out together with the divider.
  const body = { prompt: [system, prompt].filter(Boolean).join('\n\n---\n\n'), model: { providerID, id } }
  const question = { method: 'POST', body, directory, signal, whenUnknown: noSmallModel }
  return (await askOpenCode<{ data: { text: string } }>(openCode, generatePath, question, newerGeneratePath)).data.text
}

// ---- which models there are

/** OpenCode lists only models that it can call. */
export async function listCallableModels(openCode: OpenCodeLink, directory: string | null): Promise<ModelInfo[]> {
  const models = await readOpenCodeData<ModelInfo[]>(openCode, '/api/model', directory)
  return models.filter(({ enabled, status, capabilities }) => enabled && status !== 'deprecated' && capabilities.output.includes('text'))
}

// ---- which one to take

/** The one that is named; else the user's choice for small tasks; else a small one, of the preferred provider if it may be. */
export function chooseModel(
  models: readonly ModelInfo[],
  request: Omit<SmallModelRequest, 'system' | 'prompt'>,
  settings: Pick<SettingsFile, 'read'>,
): ModelInfo | undefined {
  const record = settings.read()
  const { preferredProviderID, preferredModelID, restrictToPreferredProvider } = request
  // An empty id counts as none. A named "home/own" then gives "home", and without a named model
  // the default one decides.
  const preferred = preferredProviderID || (request.model || readSetting(record, 'defaultModel')).split('/')[0]
  const allowed = restrictToPreferredProvider ? models.filter(({ providerID }) => providerID === preferred) : models
  // The restriction holds here too: "home/own" is not found if the request also prefers "big" and
  // allows nothing else.
  if (request.model) return findModel(allowed, request.model)

  const usesDefault = readSetting(record, 'smallModelUseDefault')
  // A choice that is not in the list does not end the search; it goes on as if there were none.
  const chosen = usesDefault ? undefined : findModel(allowed, readSetting(record, 'smallModelOverride'))
  if (chosen) return chosen
  const own = allowed.filter(({ providerID }) => providerID === preferred)
  // A price of 0 means free only for this provider. For others it may just mean that no price is
  // known.
  const free = own.filter((model) => model.providerID === zenProvider && priceOf(model) === 0)
  // The first step that finds something decides. For a provider without prices, cheapest finds
  // nothing, so the preferred model is taken, then the provider's first. Other providers come
  // last.
  return (
    free.find(({ id }) => id === usualFreeModel) ??
    free[0] ??
    cheapest(own) ??
    own.find(({ id }) => id === preferredModelID) ??
    own[0] ??
    cheapest(allowed) ??
    allowed[0]
  )
}

/** "provider/model", split at the first "/". */
function findModel(models: readonly ModelInfo[], name: string): ModelInfo | undefined {
  // Compares the joined text, so an id may contain "/" itself: provider "a" with id "b/c" is found
  // as "a/b/c".
  return models.find(({ providerID, id }) => `${providerID}/${id}` === name)
}

/** Price is the best sign of size. Without prices nothing can be said. */
function cheapest(models: readonly ModelInfo[]): ModelInfo | undefined {
  // Models without a price are left out, as they would otherwise sort first. Equal prices keep the
  // order of the list.
  return models.filter((model) => priceOf(model) > 0).toSorted((one, other) => priceOf(one) - priceOf(other))[0]
}

function priceOf({ cost }: ModelInfo): number {
  // The output price counts, from the entry without a tier if there is one, else from the first.
  // No entry gives 0.
  return (cost.find(({ tier }) => !tier) ?? cost[0])?.output ?? 0
}
