/*
 * Signs an account in by device code. `start` gets a code from the host and keeps it in memory
 * under a random flow id; the caller then repeats `complete` with that id until the answer is no
 * longer pending. Once the host grants a token, its user is read and both go to the account book.
 */
import { randomUUID } from 'node:crypto'
import { instanceKey, type DeviceResult, type DeviceSignIn, type SourceControlInstance } from '../../src/contract/source-control'
import { HttpFailure } from '../http/failure'
import type { AccountBook } from './accounts'
import type { Grant } from './host-api'

type Flow = {
  instance: SourceControlInstance
  code: string
  interval: number
  /**
   * In epoch milliseconds, while the host counts seconds: 900 becomes now + 900,000.
   */
  expiresAt: number
  /** The host hands it out once. */
  grant?: Grant
  hasConnected?: true
  /** What the host is being asked. A second question about the same code would spoil the first. */
  completing?: Promise<DeviceResult>
}

const reasons: Record<string, 'denied' | 'expired'> = { access_denied: 'denied', expired_token: 'expired' }

/** Sign-ins with a code that people type at the host. They are forgotten with this process. */
export class DeviceSignIns {
  readonly #flows = new Map<string, Flow>()

  constructor(private readonly accounts: AccountBook) {}

  async start(instance: SourceControlInstance): Promise<DeviceSignIn> {
    const api = this.accounts.apiOf(instance)
    if (!api.hasDeviceSignIn) throw new HttpFailure(400, `${instance.instance} offers no sign-in with a code here. Use a token.`)
    // The device code stays here; the caller gets the flow id in its place.
    const { device_code: code, ...answer } = await api.startDeviceSignIn()
    const interval = Math.max(1, answer.interval)
    const expiresAt = Date.now() + answer.expires_in * 1000
    // Connected flows also stay until they expire, so that a repeated `complete` still finds them.
    for (const [id, flow] of this.#flows) if (flow.expiresAt < Date.now()) this.#flows.delete(id)
    const flowId = randomUUID()
    this.#flows.set(flowId, { instance, code, interval, expiresAt })
    return {
      flowId,
      interval,
      userCode: answer.user_code,
      verificationUri: answer.verification_uri,
      verificationUriComplete: answer.verification_uri_complete,
    }
  }

  /** Repeating it after a lost answer does no harm. */
  async complete(instance: SourceControlInstance, flowId: string): Promise<DeviceResult> {
    const flow = this.#flows.get(flowId)
    if (!flow || instanceKey(flow.instance) !== instanceKey(instance) || flow.expiresAt < Date.now())
      return { status: 'failed', reason: 'expired' }
    if (flow.hasConnected) return { status: 'connected' }
    // Overlapping calls share one promise. It is cleared on failure too, so the next call asks
    // afresh.
    return (flow.completing ??= this.#ask(flowId, flow).finally(() => delete flow.completing))
  }

  async #ask(flowId: string, flow: Flow): Promise<DeviceResult> {
    const { instance } = flow
    const api = this.accounts.apiOf(instance)
    const answer = flow.grant ?? (await api.finishDeviceSignIn(flow.code))
    if (typeof answer === 'string') {
      // RFC 8628 asks for five seconds more each time.
      if (answer === 'slow_down') flow.interval += 5
      // The longer interval stays with the flow: 5 becomes 10, then 15 after a second `slow_down`.
      if (['authorization_pending', 'slow_down'].includes(answer)) return { status: 'pending', interval: flow.interval }
      this.#flows.delete(flowId)
      return { status: 'failed', reason: reasons[answer] ?? 'refused' }
    }
    // Kept before the next steps can throw, so a retry resumes with this grant instead of spending
    // the code again.
    flow.grant = answer
    const user = await api.readUser(answer.token)
    if (!user) return { status: 'failed', reason: 'refused' }
    await this.accounts.add(instance, answer, user)
    flow.hasConnected = true
    return { status: 'connected' }
  }
}
