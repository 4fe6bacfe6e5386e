import { ClientApi } from '@opencode/protocol/client'
import { OpenCodeEvent } from '@opencode/protocol/groups/event'
import { EventManifest } from '@opencode/schema/event-manifest'
import { Arbitrary, Effect, Schema } from 'effect'
import { compareVersions } from '../../../src/contract/updates'
import { isRecord } from '../../../src/lib/is-record'

// What OpenCode publishes of its calls and events, put to work: nothing here knows how an OpenCode does what it does.

type Codec = Schema.Codec<unknown, unknown>
type Endpoint = {
  method: string
  path: string
  params?: Codec
  query?: Codec
  payload: ReadonlyMap<string, { schemas: Codec[] }>
  success: ReadonlySet<Codec>
  error: ReadonlySet<Codec>
}

/** A request that its schemas accept. */
export type Call = { params: Record<string, string>; query: Record<string, unknown>; body: Record<string, unknown> }
export type Handler = (call: Call) => unknown

/** Ends a call with one of the errors that are published for it. */
export class PublishedError extends Error {
  constructor(
    readonly tag: string,
    readonly fields: Record<string, unknown> = {},
  ) {
    super(tag)
  }
}

const exactly = { onExcessProperty: 'error', errors: 'all' } as const
const groups = Object.values(ClientApi.groups) as unknown as { endpoints: Record<string, Endpoint> }[]
/** The published calls by name. Those with the fewest variable parts in their path come first. */
const endpoints = groups
  .flatMap((group) => Object.entries(group.endpoints))
  .sort(([, one], [, other]) => one.path.split(':').length - other.path.split(':').length)

export const publishedCalls = endpoints.map(([name, { method, path }]) => ({ name, method, path }))

export type PublishedRequest = { method: string; url: URL; body: string }

/** The call that a request makes, and what the schemas have against it. `isExact`: it may say nothing more than is published. */
export function readCall({ method, url, body }: PublishedRequest, { isExact = false } = {}) {
  const found = findEndpoint(method, url.pathname)
  if (!found) return null
  const { name, endpoint, params } = found
  const call: Call = { params, query: readQuery(url.searchParams), body: body ? (JSON.parse(body) as Call['body']) : {} }
  const payload = [...endpoint.payload.values()].flatMap(({ schemas }) => schemas)[0]
  // Every call may name its folder, also those that don't need one.
  const { location: _location, ...asked } = call.query
  const refusal =
    findFault(endpoint.params, params) ??
    findFault(endpoint.query, call.query) ??
    findFault(endpoint.query, asked, isExact ? exactly : undefined) ??
    findFault(payload, call.body, isExact ? exactly : undefined)
  return { name, endpoint, call, refusal }
}

/** What the schemas have against an answer to a published call. */
export function findAnswerFault({ method, url }: Omit<PublishedRequest, 'body'>, answer: unknown): string | undefined {
  const found = findEndpoint(method, url.pathname)
  return found && findFault([...found.endpoint.success][0], answer, exactly)
}

/** The fields of an answer that are not published. */
export const listExtraFields = (request: PublishedRequest, answer: unknown) => readExtraFields(findAnswerFault(request, answer))

function readExtraFields(fault = ''): string[] {
  return [...fault.matchAll(/no excess property\s+at (?:\[[^\]]*\])*\["([^"]*)"\]/g)].map(([, name]) => name!)
}

type CallAnswer = { status: number; body?: unknown }

/** Calls that OpenCode 2 has not had from the beginning. */
const releases: Record<string, string> = { 'integration.connect.external': '2.0.28', 'generate.text': '2.3.0' }

type Answering = {
  handlers: Record<string, Handler>
  /** Puts the example that a call without a handler gets into the folder that was asked about. */
  locate: Handler
  version: string
  isTerse: boolean
}

/** Answers a call the way its schemas say. Throws when an answer of ours has another form. */
export async function answerCall({ handlers, locate, version, isTerse }: Answering, request: PublishedRequest): Promise<CallAnswer> {
  const found = readCall(request, { isExact: true })
  if (!found || compareVersions(releases[found.name] ?? version, version) > 0) return { status: 404 }
  const { name, endpoint, call, refusal } = found
  if (refusal) return { status: 400, body: { _tag: 'InvalidRequestError', message: `${name}: ${refusal}` } }

  const [success] = [...endpoint.success] as [Codec]
  try {
    const handler = handlers[name]
    // A published client may write a missing field as null.
    const given = Object.fromEntries(Object.entries(call.body).filter(([, value]) => value !== null))
    const answer = handler ? await handler({ ...call, body: given }) : exampleOf(success)
    if (!handler && isRecord(answer) && 'location' in answer) answer.location = locate(call)
    const status = statusOf(success) ?? 200
    if (status === 204) return { status }
    const fault = findFault(success, answer, exactly)
    if (fault) throw new Error(`The answer to ${name} has not the published form: ${fault}`)
    return { status, body: isTerse ? shorten(success, answer) : answer }
  } catch (error) {
    if (!(error instanceof PublishedError)) throw error
    const answer = { _tag: error.tag, message: error.tag, ...error.fields }
    const published = [...endpoint.error].find((schema) => !findFault(schema, answer))
    if (!published) throw new Error(`${name} has no error ${error.tag} of this form`, { cause: error })
    return { status: statusOf(published) ?? 500, body: answer }
  }
}

function findEndpoint(method: string, pathname: string) {
  for (const [name, endpoint] of endpoints) {
    if (endpoint.method !== method) continue
    const names = [...endpoint.path.matchAll(/:(\w+)/g)].map(([, key]) => key!)
    const pattern = new RegExp(`^${endpoint.path.replace(/:\w+/g, '([^/]+)').replace('*', '.*')}$`)
    const values = pattern.exec(pathname)?.slice(1)
    if (values) return { name, endpoint, params: Object.fromEntries(names.map((key, index) => [key, decodeURIComponent(values[index]!)])) }
  }
  return undefined
}

/** "location[directory]=/x" becomes { location: { directory: "/x" } }. */
function readQuery(parameters: URLSearchParams): Call['query'] {
  const query: Call['query'] = {}
  for (const [key, value] of parameters) {
    const [, outer, inner] = /^(\w+)\[(\w+)\]$/.exec(key) ?? []
    if (outer && inner) query[outer] = { ...(query[outer] as object | undefined), [inner]: value }
    else query[key] = value
  }
  return query
}

/** What a value lacks of a schema; undefined when it has the right form. */
function findFault(schema: Codec | undefined, value: unknown, options?: typeof exactly): string | undefined {
  const exit = schema && Schema.decodeUnknownExit(schema)(value, options)
  return exit?._tag === 'Failure' ? String(exit.cause) : undefined
}

function statusOf({ ast }: Codec): number | undefined {
  // An answer without a body has it in the place where others say that they are optional.
  return (ast.annotations ?? ast.context?.annotations)?.httpApiStatus as number | undefined
}

// ---- leaving out

type Shape = {
  _tag: string
  context?: { isOptional: boolean }
  propertySignatures: { name: string; type: Shape }[]
  indexSignatures: { type: Shape }[]
  rest: Shape[]
  types: Shape[]
}

/** Optional fields that tell what has happened. Whoever has that to tell doesn't leave them out. */
const telling = new Set([
  'agents',
  'archived',
  'completed',
  'content',
  'durable',
  'error',
  'exit',
  'files',
  'idle',
  'inputID',
  'location',
  'metadata',
  'next',
  'options',
  'outcome',
  'output',
  'previous',
  'revert',
  'skills',
  'title',
])

/** A value of the published form without all that it can do without. */
function shorten(schema: Codec, value: unknown): unknown {
  return shortenTo(Schema.toEncoded(schema).ast as unknown as Shape, value)
}

function shortenTo(shape: Shape, value: unknown): unknown {
  if (shape._tag === 'Union') {
    const fitting = shape.types.find((type) => !findFault(Schema.make(type as never), value, exactly))
    return fitting ? shortenTo(fitting, value) : value
  }
  if (shape._tag === 'Arrays' && Array.isArray(value)) return value.map((item) => shortenTo(shape.rest[0]!, item))
  if (shape._tag !== 'Objects' || !isRecord(value)) return value
  const types = new Map(shape.propertySignatures.map(({ name, type }) => [name, type]))
  return Object.fromEntries(
    Object.entries(value).flatMap(([key, inner]) => {
      const type = types.get(key) ?? shape.indexSignatures[0]?.type
      if (type?.context?.isOptional && !telling.has(key)) return []
      return [[key, type ? shortenTo(type, inner) : inner]]
    }),
  )
}

// ---- examples

/** Values as they travel. Optional fields are there in some of them and missing in others. */
export function examplesOf(schema: Schema.Top, count: number, seed = 1): unknown[] {
  const codec = Schema.toCodecJson(schema) as unknown as Codec
  const values = Effect.runSync(Arbitrary.sampleEffect(Arbitrary.schema(codec), { count, seed }))
  return values.flatMap((value) => {
    const exit = Schema.encodeExit(codec)(value)
    // Where anything is allowed there may be what JSON can't hold.
    return exit._tag === 'Success' ? [exit.value] : []
  })
}

function exampleOf(schema: Codec): unknown {
  return statusOf(schema) === 204 ? undefined : examplesOf(schema, 10)[0]
}

// ---- events

/** Every kind of event that OpenCode sends. */
export const eventDefinitions = [...EventManifest.Server.values()]

/** The fields of an event that are not published. */
export function listExtraEventFields(event: { type: string }): string[] {
  return readExtraFields(findFault(EventManifest.Server.get(event.type) as Codec | undefined, event, exactly))
}

/** Throws when an event has not the published form. */
export const checkEvent = Schema.decodeUnknownSync(OpenCodeEvent as unknown as Codec)

type Event = { id: string; created: number; type: string; data: object; location?: object }

/** Completes an event with what belongs to its kind. Throws when it has not the published form. */
export function publishEvent(event: Event, seq: number, { isTerse }: { isTerse: boolean }): object {
  const durable = EventManifest.Server.get(event.type)?.durable
  const aggregateID = durable && (event.data as Record<string, unknown>)[durable.aggregate]
  const sent = durable ? { ...event, durable: { aggregateID, seq, version: durable.version } } : event
  checkEvent(sent, exactly)
  return isTerse ? (shorten(EventManifest.Server.get(event.type) as unknown as Codec, sent) as object) : sent
}
