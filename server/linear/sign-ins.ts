import { createHash, randomBytes, randomUUID } from 'node:crypto'
import type { DeviceResult } from '../../src/contract/source-control'
import { parseUrl } from '../../src/lib/parse-url'
import { HttpFailure } from '../http/failure'
import type { Environment } from '../services'
import { askForLinearToken } from './ask-linear'
import type { LinearWorkspaces } from './workspaces'

type Flow = { flowId: string; verifier: string; redirectUri: string; expiresAt: number; isUsed: boolean; result: DeviceResult }

const lifetime = 10 * 60_000
export const callbackPath = '/api/linear/auth/callback'

/** Sign-ins on Linear's own page, which leads the browser back here. They are forgotten with this process. */
export class LinearSignIns {
  /** By the one-time secret that comes back with the browser. */
  readonly #flows = new Map<string, Flow>()

  constructor(
    private readonly environment: Environment,
    private readonly workspaces: LinearWorkspaces,
  ) {}

  start(origin: string): { flowId: string; authorizationUrl: string } {
    const { linearClientId } = this.environment
    if (!linearClientId) throw new HttpFailure(400, 'This server is not registered at Linear. Use a key of your own.')
    const page = parseUrl(origin)
    if (!page || !/^https?:$/.test(page.protocol)) throw new HttpFailure(400, 'Linear can lead a browser back to web addresses only.')
    for (const [state, { expiresAt }] of this.#flows) if (expiresAt < Date.now()) this.#flows.delete(state)
    const [state, verifier, flowId] = [randomBytes(32).toString('base64url'), randomBytes(48).toString('base64url'), randomUUID()]
    const redirectUri = page.origin + callbackPath
    this.#flows.set(state, { flowId, verifier, redirectUri, expiresAt: Date.now() + lifetime, isUsed: false, result: { status: 'pending', interval: 1 } })
    const query = new URLSearchParams({
      client_id: linearClientId, redirect_uri: redirectUri, response_type: 'code', scope: 'read,write', state, prompt: 'consent',
      code_challenge: createHash('sha256').update(verifier).digest('base64url'), code_challenge_method: 'S256',
    })
    return { flowId, authorizationUrl: `https://linear.app/oauth/authorize?${query}` }
  }

  resultOf(flowId: string): DeviceResult {
    const flow = [...this.#flows.values()].find((known) => known.flowId === flowId)
    return flow && (flow.expiresAt > Date.now() || flow.result.status !== 'pending') ? flow.result : { status: 'failed', reason: 'expired' }
  }

  /** The browser has come back. Answers what its page says. */
  async finish(state: string, code: string | undefined): Promise<string> {
    const flow = this.#flows.get(state)
    if (!flow || flow.isUsed || flow.expiresAt < Date.now()) return 'This sign-in has ended. Begin it again in Morvalen.'
    flow.isUsed = true
    const end = (result: DeviceResult, sentence: string) => {
      flow.result = result
      return sentence
    }
    if (!code) return end({ status: 'failed', reason: 'denied' }, 'Morvalen was not connected. You can close this page.')
    try {
      const form = { grant_type: 'authorization_code', code, redirect_uri: flow.redirectUri, code_verifier: flow.verifier, client_id: this.environment.linearClientId ?? '' }
      const grant = await askForLinearToken(this.environment, form)
      if (grant) await this.workspaces.add(grant)
      return grant
        ? end({ status: 'connected' }, 'Morvalen is connected with Linear. You can close this page.')
        : end({ status: 'failed', reason: 'refused' }, 'Linear has refused the sign-in. Begin it again in Morvalen.')
    } catch {
      return end({ status: 'failed', reason: 'refused' }, 'Linear could not be asked. Begin the sign-in again in Morvalen.')
    }
  }
}
