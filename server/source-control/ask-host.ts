import { parseUrl } from '../../src/lib/parse-url'
import { HttpFailure } from '../http/failure'
import { readAtMost } from '../http/read-at-most'
import type { Environment } from '../environment'

export type HostQuestion = {
  /** As people call it. */
  name: string
  /** As it is called in addresses. */
  place: string
  url: string
  method?: 'GET' | 'POST' | 'PUT' | 'PATCH' | 'DELETE'
  /** What the header of that name says. */
  authorization?: string
  form?: Record<string, string>
  json?: unknown
  accept?: string
  /** In bytes. */
  largestAnswer?: number
}

export type HostAnswer = { status: number; headers: Headers; body: Buffer }

const jsonType = 'application/json'
const longestWait = 15_000
const mostRedirects = 3

/** One request to a host of code or issues. Nothing of it may reach a log or an answer: it carries the token. Rejects with `HostAway`. */
export async function askHost({ hostServiceUrl }: Pick<Environment, 'hostServiceUrl'>, question: HostQuestion): Promise<HostAnswer> {
  const { name, place, method, authorization, form, json, accept = jsonType, largestAnswer = 1024 * 1024 } = question
  let url = question.url
  for (let redirects = 0; redirects <= mostRedirects; redirects++) {
    let response: Response
    let body: Buffer
    try {
      response = await fetch(hostServiceUrl ? url.replace(/^https:\//, hostServiceUrl) : url, {
        method: method ?? (form || json ? 'POST' : 'GET'),
        headers: {
          accept,
          'user-agent': 'morvalen',
          ...(authorization && { authorization }),
          ...(json !== undefined && { 'content-type': 'application/json' }),
        },
        body: form ? new URLSearchParams(form) : json === undefined ? undefined : JSON.stringify(json),
        redirect: 'manual',
        signal: AbortSignal.timeout(longestWait),
      })
      body = await readAtMost(response, largestAnswer)
    } catch (error) {
      throw new HostAway(place, ...describeSilence(place, error))
    }
    const { status, headers } = response
    noteTime(place, headers)
    const trouble = describeTrouble(name, status, headers)
    if (trouble) throw trouble
    if (status < 300 || status >= 400) {
      // The sign-in of a proxy on the way would pass for what was asked for, or for a refusal.
      const isPage = accept === jsonType && headers.get('content-type')?.startsWith('text/html')
      if (isPage)
        throw new HostAway(place, `${place} answers with a web page. Is it the right address, or does a proxy ask for a sign-in there?`)
      return { status, headers, body }
    }
    // A repository that was renamed. The token is not to follow to wherever an answer points, and what changes something is only sent
    // once more where that is meant.
    const next = parseUrl(headers.get('location') ?? '')
    const isChange = (method ?? 'GET') !== 'GET' || json !== undefined
    if (!next || next.origin !== parseUrl(url)?.origin || form || (isChange && status !== 307 && status !== 308)) break
    url = next.href
  }
  throw new HostAway(place, `${place} sends its callers elsewhere. Is it the right address?`)
}

const clockDifferences = new Map<string, number>()

function noteTime(place: string, headers: Headers): void {
  const time = Date.parse(headers.get('date') ?? '')
  if (time) clockDifferences.set(place, time - Date.now())
}

/** What the host's clock says now, as far as it has told. */
export function hostTime(place: string): number {
  return Date.now() + (clockDifferences.get(place) ?? 0)
}

function describeTrouble(name: string, status: number, headers: Headers): HostAway | null {
  // Some say so with the status of a refusal, and a token that is fine would count as ended.
  const isBusy = status === 429 || (status === 403 && (headers.get('x-ratelimit-remaining') === '0' || headers.has('retry-after')))
  if (isBusy) return new HostBusy(name, readPause(headers))
  return status >= 500 ? new HostAway(name, `${name} has trouble of its own. Try again later.`) : null
}

const shortestPause = 60_000
const longestPause = 60 * 60_000

/** When it may be asked again. */
export function readPause(headers: Headers): number {
  const seconds = Number(headers.get('retry-after'))
  const reset = Number(headers.get('x-ratelimit-reset') ?? headers.get('ratelimit-reset'))
  const pause = seconds > 0 ? seconds * 1000 : reset * 1000 - Date.now()
  return Date.now() + Math.min(longestPause, Math.max(shortestPause, pause || 0))
}

function describeSilence(host: string, error: unknown): [message: string, code?: string] {
  const cause = (error as Error).cause as { code?: unknown } | undefined
  if (!/CERT|VERIFY/.test(String(cause?.code))) return [`${host} can’t be reached.`]
  return [
    `This server doesn’t trust the certificate of ${host}. Name the file of its issuer in NODE_EXTRA_CA_CERTS and start the server anew.`,
    'HOST_UNTRUSTED',
  ]
}

/** The host can't be asked now: nothing is known of the token. */
export class HostAway extends HttpFailure {
  constructor(host: string, message: string, code = 'HOST_UNREACHABLE', more?: object) {
    super(502, message, { code, host, ...more })
  }
}

export class HostBusy extends HostAway {
  constructor(
    readonly host: string,
    readonly until: number,
  ) {
    const minutes = Math.max(1, Math.ceil((until - Date.now()) / 60_000))
    super(host, `${host} takes no more questions for ${minutes === 1 ? 'a minute' : `${minutes} minutes`}.`, 'RATE_LIMITED', { minutes })
  }
}
