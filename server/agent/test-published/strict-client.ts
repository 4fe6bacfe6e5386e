import { OpenCode, type OpenCodeClient } from '@opencode-ai/client/effect'
import { Effect, Stream } from 'effect'
import { FetchHttpClient, HttpClient, HttpClientRequest } from 'effect/unstable/http'

// The published client that checks every answer and event against the strict schemas.

/** Inputs are written as plain values; the client checks their form itself. */
type Plain<Value> = Value extends string
  ? string
  : Value extends number
    ? number
    : Value extends object
      ? { [Key in keyof Value]: Plain<Value[Key]> }
      : Value

type Promised<Member> = Member extends (...input: infer Input) => Effect.Effect<infer Answer, infer _Failure, infer _Needs>
  ? (...input: Plain<Input>) => Promise<Answer>
  : Member extends (...input: infer Input) => Stream.Stream<infer Item, infer _Failure, infer _Needs>
    ? (...input: Plain<Input>) => AsyncIterable<Item>
    : { [Key in keyof Member]: Promised<Member[Key]> }

type StrictClient = Promised<OpenCodeClient>

/** Exercises every operation of some groups; a rejected answer fails it. `catalog-calls.ts` and `kernel-calls.ts` have half of them each. */
type StrictPlan = (client: StrictClient, place: { directory: string; url: string }) => Promise<void>
export type StrictPlans = Record<string, StrictPlan>

export type RecordingClient = {
  client: StrictClient
  /** Names of all operations the client has, such as "session.revert.stage". */
  operations: string[]
  /** Those whose answer was accepted at least once. */
  accepted: Set<string>
}

export async function connectStrictly(url: string, secret?: string): Promise<RecordingClient> {
  const authorize = HttpClient.mapRequest(secret ? HttpClientRequest.basicAuth('opencode', secret) : (request) => request)
  const made = OpenCode.make({ baseUrl: url }).pipe(
    Effect.updateService(HttpClient.HttpClient, authorize),
    Effect.provide(FetchHttpClient.layer),
  )
  const operations: string[] = []
  const accepted = new Set<string>()

  const wrap = (member: unknown, path: string): unknown => {
    if (typeof member !== 'function') {
      const members = Object.entries(member as object)
      return Object.fromEntries(members.map(([key, value]) => [key, wrap(value, path ? `${path}.${key}` : key)]))
    }
    operations.push(path)
    return (...input: unknown[]) => {
      const result = member(...input) as Effect.Effect<unknown> | Stream.Stream<unknown>
      if (Stream.isStream(result)) return Stream.toAsyncIterable(Stream.tap(result, () => Effect.sync(() => accepted.add(path))))
      return Effect.runPromise(result).then((answer) => {
        accepted.add(path)
        return answer
      })
    }
  }
  const client = wrap(await Effect.runPromise(made), '') as StrictClient
  return { client, operations, accepted }
}
