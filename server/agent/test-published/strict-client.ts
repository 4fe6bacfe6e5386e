import { OpenCode, type OpenCodeClient } from '@opencode/client/effect'
import { Effect, Stream } from 'effect'
import { FetchHttpClient, HttpClient, HttpClientRequest } from 'effect/http'

// The published client that checks every answer against the strict schemas.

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

export type StrictClient = Promised<OpenCodeClient>

/** Sends the calls of some groups; a rejected answer fails it. `catalog-calls.ts` and `kernel-calls.ts` have half of them each. */
type StrictPlan = (client: StrictClient, place: { directory: string; url: string }) => Promise<void>
export type StrictPlans = Record<string, StrictPlan>

export async function connectStrictly(url: string, secret: string): Promise<StrictClient> {
  const made = OpenCode.make({ baseUrl: url }).pipe(
    Effect.updateService(HttpClient.HttpClient, HttpClient.mapRequest(HttpClientRequest.basicAuth('opencode', secret))),
    Effect.provide(FetchHttpClient.layer),
  )
  const wrap = (member: unknown): unknown => {
    if (typeof member !== 'function') return Object.fromEntries(Object.entries(member as object).map(([key, value]) => [key, wrap(value)]))
    return (...input: unknown[]) => {
      const result = member(...input) as Effect.Effect<unknown> | Stream.Stream<unknown>
      return Stream.isStream(result) ? Stream.toAsyncIterable(result) : Effect.runPromise(result)
    }
  }
  return wrap(await Effect.runPromise(made)) as StrictClient
}
