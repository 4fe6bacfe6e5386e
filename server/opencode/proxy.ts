import type { Workspace } from '../files/workspace'
import { readBytes } from '../http/body'
import { requestDirectory } from '../http/directory'
import { HttpFailure } from '../http/failure'
import type { OpenCodeLink } from './link/open-code-link'

/** All others stay behind: a window's headers may hold its login, or the keys to a network it comes through. */
const passedOnHeaders = [
  'accept',
  'content-type',
  'if-match',
  'if-modified-since',
  'if-none-match',
  'if-range',
  'range',
  'x-opencode-ticket',
  'x-opencode-workspace',
]

/** What these say is for this server to say, or was said to it. */
const keptBackHeaders = new RegExp(
  `^(${[
    'access-control-.*',
    'date',
    'server',
    'set-cookie',
    'vary',
    'www-authenticate',
    'content-security-policy',
    'x-content-type-options',
    // With these an agent would send a window's calls elsewhere in this server, or empty the window's storage.
    'location',
    'refresh',
    'clear-site-data',
    'alt-svc',
    'strict-transport-security',
    'service-worker-allowed',
  ].join('|')})$`,
)

/** The answer may be a page out of somebody's repository. Opened by its address it must not act as one of ours. */
const harmless = { 'content-security-policy': 'sandbox', 'x-content-type-options': 'nosniff' }

/** Without a directory these answer for the folder the server works in, which may have changed since OpenCode started. */
const answersForDirectory = /^\/api\/(agent|command|config|location|model|provider)(\/|$)/

/** For these calls OpenCode only notes something down. One that hangs would leave a window waiting for ever, and its message nowhere. */
const soonAnswered = /^\/api\/session\/[^/]+\/(agent|model|prompt)$/
const longestNoting = 60_000

/** Hands a window's requests on to OpenCode, with the server's own credentials in place of the window's. */
export class Proxy {
  readonly #openCode: OpenCodeLink
  readonly #workspace: Workspace

  constructor(openCode: OpenCodeLink, workspace: Workspace) {
    this.#openCode = openCode
    this.#workspace = workspace
  }

  /** `body` is JSON that replaces the request's own. */
  async passOn(request: Request, body?: string): Promise<Response> {
    const { pathname, searchParams, search } = new URL(request.url)
    const headers = new Headers()
    for (const name of passedOnHeaders) {
      const value = request.headers.get(name)
      if (value !== null) headers.set(name, value)
    }
    if (body !== undefined) headers.set('content-type', 'application/json')
    const wholeBody = body ?? (await readWholeBody(request))
    const limit = soonAnswered.test(pathname) ? AbortSignal.timeout(longestNoting) : null
    const answer = await this.#openCode
      .request(pathname + withoutToken(search, searchParams), {
        method: request.method,
        headers,
        body: wholeBody,
        signal: limit ? AbortSignal.any([request.signal, limit]) : request.signal,
        directory: this.#directoryOf(request, pathname),
      })
      .catch((error: unknown) => {
        throw limit?.aborted ? new HttpFailure(504, 'OpenCode takes too long to answer.', { code: 'opencode-slow' }) : error
      })
    if (answer.status === 404 && !isJson(answer)) {
      await answer.body?.cancel()
      throw new HttpFailure(404, 'There is nothing at this address.')
    }
    return makeHarmless(answer)
  }

  #directoryOf(request: Request, path: string): string | undefined {
    return requestDirectory(request) ?? (answersForDirectory.test(path) ? this.#workspace.currentDirectory() : undefined)
  }
}

/** For answers of programs that are not this server's own. */
export function makeHarmless(answer: Response): Response {
  const passedBack = [...answer.headers].filter(([name]) => !keptBackHeaders.test(name))
  return new Response(answer.body, { status: answer.status, headers: [...passedBack, ...Object.entries(harmless)] })
}

export function isJson(answer: Response): boolean {
  return /\bjson\b/.test(answer.headers.get('content-type') ?? '')
}

function withoutToken(search: string, parameters: URLSearchParams): string {
  if (!parameters.has('mv_url_token')) return search
  parameters.delete('mv_url_token')
  return parameters.size > 0 ? `?${parameters}` : ''
}

/** A request reaches OpenCode only when all of it has arrived: half a prompt must never run. */
async function readWholeBody(request: Request): Promise<Uint8Array<ArrayBuffer> | undefined> {
  if (request.method === 'GET' || request.method === 'HEAD' || !request.body) return undefined
  const bytes = await readBytes(request)
  return bytes.length > 0 ? bytes : undefined
}
