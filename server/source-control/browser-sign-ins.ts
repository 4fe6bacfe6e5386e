import { createHash, randomBytes, randomUUID } from 'node:crypto'
import { z } from 'zod'
import type { DeviceResult } from '../../src/contract/source-control'
import { normalizeLocale } from '../../src/lib/locales'
import { parseUrl } from '../../src/lib/parse-url'
import { HttpFailure } from '../http/failure'
import { writeIn } from '../texts'

/** What a service wants to see again before it hands out a token. */
export type CodeProof = { grant_type: 'authorization_code'; code: string; redirect_uri: string; code_verifier: string }

type Flow = {
  flowId: string
  service: string
  verifier: string
  redirectUri: string
  expiresAt: number
  isUsed: boolean
  result: DeviceResult
  redeem: (proof: CodeProof) => Promise<boolean>
}

const lifetime = 10 * 60_000

/** Sign-ins on the page of a service, which leads the browser back here. They are forgotten with this process. */
export class BrowserSignIns {
  /** By the one-time secret that comes back with the browser. */
  readonly #flows = new Map<string, Flow>()

  constructor(private readonly callbackPath: string) {}

  /**
   * `origin`: how the window reaches this server. `redeem` gets the token, and answers whether the service gave one. The page of the
   * service has to be asked with `query`.
   */
  start(service: string, origin: string, redeem: Flow['redeem']): { flowId: string; query: Record<string, string> } {
    const page = parseUrl(origin)
    if (!page || !/^https?:$/.test(page.protocol)) throw new HttpFailure(400, `${service} can lead a browser back to web addresses only.`)
    for (const [state, { expiresAt }] of this.#flows) if (expiresAt < Date.now()) this.#flows.delete(state)
    const [state, verifier, flowId] = [randomBytes(32).toString('base64url'), randomBytes(48).toString('base64url'), randomUUID()]
    const redirectUri = page.origin + this.callbackPath
    this.#flows.set(state, {
      flowId,
      service,
      verifier,
      redirectUri,
      redeem,
      expiresAt: Date.now() + lifetime,
      isUsed: false,
      result: { status: 'pending', interval: 1 },
    })
    const challenge = createHash('sha256').update(verifier).digest('base64url')
    return {
      flowId,
      query: { redirect_uri: redirectUri, response_type: 'code', state, code_challenge: challenge, code_challenge_method: 'S256' },
    }
  }

  resultOf(flowId: string): DeviceResult {
    const flow = [...this.#flows.values()].find((known) => known.flowId === flowId)
    return flow && (flow.expiresAt > Date.now() || flow.result.status !== 'pending') ? flow.result : { status: 'failed', reason: 'expired' }
  }

  /** The browser has come back. Answers the page that it shows. */
  async finish(request: Request): Promise<Response> {
    const { state = '', code } = Object.fromEntries(new URL(request.url).searchParams)
    const show = (outcome: Outcome, service = '') => showOutcome(request, outcome, service)
    const flow = this.#flows.get(state)
    if (!flow || flow.isUsed || flow.expiresAt < Date.now()) return show('ended')
    flow.isUsed = true
    const { service, verifier, redirectUri } = flow
    const end = (result: DeviceResult, outcome: Outcome) => {
      flow.result = result
      return show(outcome, service)
    }
    if (!code) return end({ status: 'failed', reason: 'denied' }, 'denied')
    try {
      return (await flow.redeem({ grant_type: 'authorization_code', code, redirect_uri: redirectUri, code_verifier: verifier }))
        ? end({ status: 'connected' }, 'connected')
        : end({ status: 'failed', reason: 'refused' }, 'refused')
    } catch {
      return end({ status: 'failed', reason: 'refused' }, 'unreachable')
    }
  }
}

type Outcome = 'connected' | 'denied' | 'refused' | 'unreachable' | 'ended'

/** An extension chooses what its service is called. */
async function showOutcome({ headers }: Request, outcome: Outcome, service: string): Promise<Response> {
  const locale = normalizeLocale(headers.get('accept-language')?.split(/[,;]/)[0])
  const sentence = await writeIn(locale, { key: `server.signIn.${outcome}`, values: { service } })
  const text = sentence.replace(/[&<]/g, (sign) => `&#${sign.charCodeAt(0)};`)
  const page = `<!doctype html><html lang="${locale}" dir="auto"><meta charset="utf-8"><title>Morvalen</title><body style="font: 16px system-ui; margin: 15vh auto; max-width: 30rem; text-align: center">${text}`
  return new Response(page, {
    headers: {
      'content-type': 'text/html; charset=utf-8',
      'cache-control': 'no-store',
      'referrer-policy': 'no-referrer',
      'content-security-policy': "default-src 'none'; style-src 'unsafe-inline'",
    },
  })
}

const grantSchema = z.object({ access_token: z.string().min(1), refresh_token: z.string().nullish(), expires_in: z.number().nullish() })
export type TokenGrant = { token: string; refreshToken?: string; expiresAt?: number }

/** What a service answers when it hands out a token; null when it doesn't. */
export function readTokenGrant(answer: unknown): TokenGrant | null {
  const grant = grantSchema.safeParse(answer)
  if (!grant.success) return null
  const { access_token, refresh_token, expires_in } = grant.data
  return {
    token: access_token,
    ...(refresh_token && { refreshToken: refresh_token }),
    ...(expires_in && { expiresAt: Date.now() + expires_in * 1000 }),
  }
}
