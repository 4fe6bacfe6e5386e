// What the stand-ins for hosts have in common: they note every call, answer as a test prepared it, and send events.

type Call = { name: string; args: unknown }

/** For tests: `window.__morvalenHost`. */
export type HostControls = {
  /** Everything the page asked of its host, in order. */
  calls: Call[]
  /** The answer to the next call of that name; an error makes it fail. */
  answer(name: string, value: unknown): void
  /** An event as the host sends it. */
  send(event: string, payload?: unknown): void
}

const calls: Call[] = []
const preparedAnswers = new Map<string, unknown[]>()
const listeners = new Map<string, Set<(payload: unknown) => void>>()

export const hostControls: HostControls = {
  calls,
  answer: (name, value) => void preparedAnswers.set(name, [...(preparedAnswers.get(name) ?? []), value]),
  send: sendHostEvent,
}

export function noteHostCall(name: string, args: unknown): void {
  calls.push({ name, args })
}

/** Notes the call, and runs it unless a test has prepared the answer. */
export async function answerHostCall<Result>(name: string, args: unknown, run: () => Result | Promise<Result>): Promise<Result> {
  noteHostCall(name, args)
  const prepared = preparedAnswers.get(name)
  if (!prepared?.length) return run()
  const answer = prepared.shift()
  if (answer instanceof Error) throw answer
  return answer as Result
}

export function sendHostEvent(event: string, payload?: unknown): void {
  for (const listener of listeners.get(event) ?? []) listener(payload)
  window.dispatchEvent(new CustomEvent(event, { detail: payload }))
}

export function onHostEvent(event: string, listener: (payload: unknown) => void): () => void {
  const known = listeners.get(event) ?? new Set()
  listeners.set(event, known.add(listener))
  return () => void known.delete(listener)
}

// ---- what a host keeps from one start to the next

export function readHostState<Value>(name: string): Value | null {
  return JSON.parse(localStorage.getItem(`morvalen.host.${name}`) ?? 'null') as Value | null
}

export function writeHostState(name: string, value: unknown): void {
  if (value === null || value === undefined) localStorage.removeItem(`morvalen.host.${name}`)
  else localStorage.setItem(`morvalen.host.${name}`, JSON.stringify(value))
}
