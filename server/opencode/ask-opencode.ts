import { HttpFailure } from '../http/failure'
import type { OpenCodeLink } from './link/open-code-link'
import { isJson } from './proxy'

type Question = {
  directory?: string | null
  method?: string
  body?: object
  signal?: AbortSignal
  /** For a thing that the caller named: that OpenCode does not know it is no failure of OpenCode's then. */
  whenUnknown?: string
}

const longestAnswer = 10_000

/** OpenCode was reached and didn't do it. `answered`: its status. */
export class OpenCodeRefusal extends HttpFailure {
  constructor(
    readonly answered: number,
    message: string,
  ) {
    super(502, message)
  }
}

export const sessionPath = (sessionId: string) => `/api/session/${encodeURIComponent(sessionId)}`

/** OpenCode has no call with this address. That it doesn't know a thing, it says in JSON. */
export const isUnknownCall = (response: Response) => response.status === 404 && !isJson(response)

/** OpenCode's answer to one of its own calls. Rejects with a sentence for the user. `newerPath`: where it may have the call instead. */
export async function askOpenCode<Answer>(
  openCode: OpenCodeLink,
  path: string,
  question: Question = {},
  newerPath?: string,
): Promise<Answer> {
  const { directory, method, body, signal = AbortSignal.timeout(longestAnswer) } = question
  const response = await openCode.request(path, {
    method,
    signal,
    directory: directory ?? undefined,
    ...(body && { body: JSON.stringify(body), headers: { 'content-type': 'application/json' } }),
  })
  if (newerPath !== undefined && isUnknownCall(response)) return askOpenCode(openCode, newerPath, question)
  if (response.status === 404 && question.whenUnknown) throw new HttpFailure(404, question.whenUnknown)
  if (!response.ok) {
    const { message } = ((await response.json().catch(() => null)) as { message?: unknown }) ?? {}
    const reason = typeof message === 'string' && message
    throw new OpenCodeRefusal(response.status, reason || `OpenCode refused with status ${response.status}.`)
  }
  return response.status === 204 ? (undefined as Answer) : ((await response.json()) as Answer)
}

/** Asks for lists and records that come with their location. */
export async function readOpenCodeData<Data>(openCode: OpenCodeLink, path: string, directory: string | null): Promise<Data> {
  return (await askOpenCode<{ data: Data }>(openCode, path, { directory })).data
}

/** Null when OpenCode says that there is no such thing. Rejects when it can't tell. */
export async function readIfKnown<Data>(openCode: OpenCodeLink, path: string): Promise<Data | null> {
  return readOpenCodeData<Data>(openCode, path, null).catch((error: unknown) => {
    if (error instanceof OpenCodeRefusal && error.answered === 404) return null
    throw error
  })
}

/** Whether OpenCode says that it has no such session. False when it can't tell. */
export async function isSessionGone(openCode: OpenCodeLink, sessionId: string): Promise<boolean> {
  const response = await openCode.request(sessionPath(sessionId), { signal: AbortSignal.timeout(longestAnswer) }).catch(() => null)
  await response?.body?.cancel()
  return response?.status === 404
}
