import { z } from 'zod'
import { type HostUser, normalizeInstance, originOf, type SourceControlInstance } from '../../src/contract/source-control'
import { parseUrl } from '../../src/lib/parse-url'
import { HttpFailure } from '../http/failure'
import { readAtMost } from '../http/read-at-most'
import type { Environment } from '../services'

// How GitHub and GitLab are asked. Both know the same few things under other names.

type Dialect = {
  name: string
  /** Below which its calls lie. */
  api: string
  deviceCodeUrl: string
  tokenUrl: string
  /** What a device sign-in asks for: to read who somebody is, and to work with repositories. */
  scope: string
  /** This program's own registration there, without which it offers no sign-in with a code. */
  clientId: string | null
  userSchema: z.ZodType<HostUser>
}

const text = z.string().nullish().transform((value) => value || undefined)
/** Another address would be asked of this server, or show others on the way what is looked at. */
const picture = text.transform((url) => (parseUrl(url ?? '')?.protocol === 'https:' ? url : undefined))
const identifier = z.union([z.number(), z.string()]).transform(String)

const githubUser = z.object({ id: identifier, login: z.string(), name: text, avatar_url: picture, email: text })
  .transform(({ id, login, name, avatar_url, email }) => ({ id, username: login, name, avatarUrl: avatar_url, email }))
const gitlabUser = z.object({ id: identifier, username: z.string(), name: text, avatar_url: picture, email: text })
  .transform(({ avatar_url, ...user }) => ({ ...user, avatarUrl: avatar_url }))

type HostEnvironment = Pick<Environment, 'hostServiceUrl' | 'githubClientId' | 'gitlabClientId'>

function dialectOf(instance: SourceControlInstance, { githubClientId, gitlabClientId }: HostEnvironment): Dialect {
  const origin = originOf(instance)
  if (instance.provider === 'github') {
    return {
      name: 'GitHub', api: 'https://api.github.com', clientId: githubClientId, scope: 'repo read:user', userSchema: githubUser,
      deviceCodeUrl: `${origin}/login/device/code`,
      tokenUrl: `${origin}/login/oauth/access_token`,
    }
  }
  return {
    name: 'GitLab', api: `${origin}/api/v4`, scope: 'api', userSchema: gitlabUser,
    // Each server has registrations of its own.
    clientId: origin === 'https://gitlab.com' ? gitlabClientId : null,
    deviceCodeUrl: `${origin}/oauth/authorize_device`,
    tokenUrl: `${origin}/oauth/token`,
  }
}

const deviceCodeSchema = z.object({
  device_code: z.string(),
  user_code: z.string(),
  verification_uri: z.url({ protocol: /^https?$/ }),
  verification_uri_complete: z.url({ protocol: /^https?$/ }).optional().catch(undefined),
  expires_in: z.number(),
  interval: z.number().default(5),
})
type DeviceCode = z.output<typeof deviceCodeSchema>

const grantSchema = z.object({ access_token: z.string().min(1), refresh_token: text, expires_in: z.number().nullish() })
/** A `refreshToken` gets another one when this one ends. */
export type Grant = { token: string; refreshToken?: string; expiresAt?: number }

const longestWait = 15_000
const largestAnswer = 1024 * 1024

/** The calls of one host. Each rejects with `HostAway` when it can't be asked now. */
export class HostApi {
  readonly #dialect: Dialect

  constructor(
    readonly instance: SourceControlInstance,
    private readonly environment: HostEnvironment,
  ) {
    this.#dialect = dialectOf(instance, environment)
  }

  get name(): string {
    return this.#dialect.name
  }

  get hasDeviceSignIn(): boolean {
    return Boolean(this.#dialect.clientId)
  }

  /** Null: the host doesn't take this token, or doesn't tell it whose it is. */
  async readUser(token: string): Promise<HostUser | null> {
    const { status, answer } = await this.#ask(`${this.#dialect.api}/user`, { token })
    return [401, 403].includes(status) ? null : this.#read(this.#dialect.userSchema, status, answer)
  }

  async startDeviceSignIn(): Promise<DeviceCode> {
    const { clientId, deviceCodeUrl, scope } = this.#dialect
    const { status, answer } = await this.#ask(deviceCodeUrl, { form: { client_id: clientId ?? '', scope } })
    return this.#read(deviceCodeSchema, status, answer)
  }

  /** A text: the host's word for why there is no token, or not yet. */
  finishDeviceSignIn(code: string): Promise<Grant | string> {
    return this.#askForToken({ device_code: code, grant_type: 'urn:ietf:params:oauth:grant-type:device_code' })
  }

  renew(refreshToken: string): Promise<Grant | string> {
    return this.#askForToken({ refresh_token: refreshToken, grant_type: 'refresh_token' })
  }

  async #askForToken(fields: Record<string, string>): Promise<Grant | string> {
    const { status, answer } = await this.#ask(this.#dialect.tokenUrl, { form: { client_id: this.#dialect.clientId ?? '', ...fields } })
    // One host sends a refusal as an answer like any other.
    const refusal = z.object({ error: z.string() }).safeParse(answer)
    if (refusal.success) return refusal.data.error
    const { access_token, refresh_token, expires_in } = this.#read(grantSchema, status, answer)
    return {
      token: access_token,
      ...(refresh_token && { refreshToken: refresh_token }),
      ...(expires_in && { expiresAt: Date.now() + expires_in * 1000 }),
    }
  }

  #read<Value>(schema: z.ZodType<Value>, status: number, answer: unknown): Value {
    const result = schema.safeParse(answer)
    if (status === 200 && result.success) return result.data
    throw new HostAway(`${this.#dialect.name} gave an answer that makes no sense (${status}). Is ${this.instance.instance} the right address?`)
  }

  /** Nothing of a request may reach a log or an answer: it carries the token. */
  async #ask(url: string, { token, form }: { token?: string; form?: Record<string, string> }): Promise<{ status: number; answer: unknown }> {
    const { hostServiceUrl } = this.environment
    const address = hostServiceUrl ? url.replace(/^https:\//, hostServiceUrl) : url
    let response: Response
    let body: Buffer
    try {
      response = await fetch(address, {
        method: form ? 'POST' : 'GET',
        headers: { accept: 'application/json', 'user-agent': 'morvalen', ...(token && { authorization: `Bearer ${token}` }) },
        body: form && new URLSearchParams(form),
        // A token is not to follow to wherever an answer points.
        redirect: 'error',
        signal: AbortSignal.timeout(longestWait),
      })
      body = await readAtMost(response, largestAnswer)
    } catch (error) {
      throw new HostAway(describeSilence(this.instance.instance, error))
    }
    const { status, headers } = response
    // Some say so with the status of a refusal, and a token that is fine would count as ended.
    const isBusy = status === 429 || (status === 403 && (headers.get('x-ratelimit-remaining') === '0' || headers.has('retry-after')))
    if (isBusy) throw new HostAway(`${this.#dialect.name} takes no more questions for a while. Try again later.`)
    if (status >= 500) throw new HostAway(`${this.#dialect.name} has trouble of its own. Try again later.`)
    return { status, answer: parseJson(body.toString('utf8')) }
  }
}

function describeSilence(host: string, error: unknown): string {
  const cause = (error as Error).cause as { code?: unknown } | undefined
  if (!/CERT|VERIFY/.test(String(cause?.code))) return `${host} can’t be reached.`
  return `This server doesn’t trust the certificate of ${host}. Name the file of its issuer in NODE_EXTRA_CA_CERTS and start the server anew.`
}

/** The host can't be asked now: nothing is known of the token. */
export class HostAway extends HttpFailure {
  constructor(message: string) {
    super(502, message, { code: 'HOST_UNREACHABLE' })
  }
}

function parseJson(body: string): unknown {
  try {
    return JSON.parse(body)
  } catch {
    return null
  }
}

/** The host that a call names. */
export function requireInstance(named: SourceControlInstance): SourceControlInstance {
  const instance = normalizeInstance(named)
  if (!instance) throw new HttpFailure(400, `"${named.instance}" is not the address of a host.`)
  return instance
}
