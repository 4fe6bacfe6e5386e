import type { CatalogModel, DiscoveredModel, ModelDiscovery, ModelFacts } from '../../../src/contract/config'
import { isRecord } from '../../../src/lib/is-record'
import { parseUrl } from '../../../src/lib/parse-url'
import { HttpFailure } from '../../http/failure'
import { readAtMost } from '../../http/read-at-most'
import { recordAt, type Values } from '../editing/differences'
import type { ModelCatalog } from './model-catalog'

const longestAnswer = 15_000
const largestAnswer = 5 * 1024 * 1024

/**
 * The models that a service says it has. `entries`: what the files have of the provider that is being edited, what counts most first.
 * Its key and headers go only to the address that stands beside them.
 */
export async function discoverModels(
  request: ModelDiscovery,
  entries: readonly Values[],
  catalog: ModelCatalog,
): Promise<DiscoveredModel[]> {
  const { baseURL, headers, metadataProviderID = '' } = request
  const address = parseUrl(`${baseURL.trim().replace(/\/+$/, '')}/models`)
  if (!address || !/^https?:$/.test(address.protocol)) {
    throw new HttpFailure(400, 'The address of the service has to begin with http:// or https://.', { code: 'web-address' })
  }
  const stored = entries.find((entry) => recordAt(entry, 'settings').baseURL === baseURL.trim()) ?? {}
  const key = findKey(request, stored)
  // Of the first entry the form shows the headers, and has sent those that are left.
  const hidden = stored === entries[0] ? {} : { ...recordAt(stored, 'settings', 'headers'), ...recordAt(stored, 'headers') }
  const sent = [...Object.entries(hidden), ...Object.entries(headers)].map(([name, value]) => {
    return [name.toLowerCase(), withVariables(String(value))]
  })
  const models = readModels(await ask(address, { ...signIn(request, key), ...Object.fromEntries(sent) }, key))
  return Promise.all(
    models.map(async (model) => {
      const known = await catalog.find(metadataProviderID, model.id)
      return known ? { ...model, metadata: describeKnown(known) } : model
    }),
  )
}

/** Those that OpenCode keeps can't be read. */
function findKey({ apiKey }: ModelDiscovery, stored: Values): string | undefined {
  const typed = apiKey.trim()
  if (typed) return withVariables(typed)
  const { apiKey: held } = recordAt(stored, 'settings')
  if (typeof held === 'string') return withVariables(held)
  const [variable] = Array.isArray(stored.env) ? stored.env : []
  return process.env[String(variable)]
}

/** As OpenCode signs in there later. */
function signIn({ protocol }: ModelDiscovery, key: string | undefined): Record<string, string> {
  if (protocol === 'anthropic') return { 'anthropic-version': '2023-06-01', ...(key && { 'x-api-key': key }) }
  return key ? { authorization: `Bearer ${key}` } : {}
}

/** "{env:NAME}" stands for a variable of this server, also within a text such as "Bearer {env:NAME}". */
function withVariables(text: string): string {
  return text.replaceAll(/\{env:\s*(\w+)\s*\}/g, (_reference, name: string) => {
    const value = process.env[name]
    if (!value) throw new HttpFailure(400, `The variable ${name} is not set on this server.`, { code: 'variable-missing', name })
    return value
  })
}

async function ask(address: URL, headers: Record<string, string>, key: string | undefined): Promise<unknown> {
  const signal = AbortSignal.timeout(longestAnswer)
  let response: Response
  let text: string
  try {
    // A key must not follow to another address.
    response = await fetch(address, { headers: { accept: 'application/json', ...headers }, redirect: 'error', signal })
    text = (await readAtMost(response, largestAnswer)).toString()
  } catch (error) {
    if ((error as Error).name === 'TimeoutError')
      throw new HttpFailure(504, 'The service takes too long to answer.', { code: 'service-slow' })
    throw new HttpFailure(502, 'The service cannot be reached at this address.', { code: 'service-unreachable' })
  }
  if (!response.ok) {
    const isAboutKey = response.status === 401 || response.status === 403
    const about = key ? 'The service does not accept the key.' : 'The service wants a key. Enter it to list the models.'
    const reason = isAboutKey ? about : `The service answered with status ${response.status}.`
    const complaint = readComplaint(text)
    // Services quote a wrong key.
    const words = key ? complaint.replaceAll(key, '…') : complaint
    const keyCode = key ? 'service-key-refused' : 'service-key-missing'
    const code = isAboutKey ? keyCode : response.status === 404 ? 'service-elsewhere' : 'service-failed'
    throw new HttpFailure(502, [reason, words].filter(Boolean).join(' '), { code, status: response.status, words })
  }
  try {
    return JSON.parse(text)
  } catch {
    throw new HttpFailure(502, 'The service does not answer with a list of models.', { code: 'service-without-models' })
  }
}

const longestComplaint = 500

/** What a service says of its refusal, in one of the forms that most of them use. Empty: nothing that a person could read. */
function readComplaint(text: string): string {
  try {
    const answer: unknown = JSON.parse(text)
    const { error, message, detail } = isRecord(answer) ? answer : {}
    const words = [isRecord(error) ? error.message : error, message, detail].find((value) => typeof value === 'string')
    return String(words ?? '').slice(0, longestComplaint)
  } catch {
    return ''
  }
}

// ---- what services say

function readModels(answer: unknown): DiscoveredModel[] {
  const list = isRecord(answer) ? (answer.data ?? answer.models) : answer
  if (!Array.isArray(list))
    throw new HttpFailure(502, 'The service does not answer with a list of models.', { code: 'service-without-models' })
  const models = list.filter(isRecord).flatMap((entry) => {
    return typeof entry.id === 'string' && entry.id ? [{ id: entry.id, ...readFacts(entry) }] : []
  })
  return [...new Map(models.map((model) => [model.id, model])).values()]
}

/** There is no common form for more than the id. These are the names that services use most. */
function readFacts(entry: Values): ModelFacts {
  const name = [entry.name, entry.display_name].find((value) => typeof value === 'string') as string | undefined
  const context = firstCount(entry.context_length, entry.context_window, entry.max_context_length, entry.max_model_len)
  const output = firstCount(entry.max_output_tokens, recordAt(entry, 'top_provider').max_completion_tokens)
  const { input_modalities: input, output_modalities: answers } = recordAt(entry, 'architecture')
  const parameters = entry.supported_parameters
  return {
    ...(name && { name }),
    ...((context || output) && { limit: { context, output } }),
    ...((Array.isArray(input) || Array.isArray(parameters)) && {
      capabilities: {
        ...(Array.isArray(input) && { input: input.map(String) }),
        ...(Array.isArray(answers) && { output: answers.map(String) }),
        ...(Array.isArray(parameters) && { tools: parameters.includes('tools') }),
      },
    }),
  }
}

function firstCount(...values: unknown[]): number | undefined {
  return values.find((value): value is number => Number.isInteger(value) && Number(value) > 0)
}

function describeKnown({ name, limit, modalities, tool_call: tools }: CatalogModel): ModelFacts {
  return { name, limit, capabilities: { ...modalities, tools } }
}
