import { z } from 'zod'
import { type HostUser, normalizeInstance, originOf, type SourceControlInstance } from '../../src/contract/source-control'
import { parseJson } from '../../src/lib/parse-json'
import { HttpFailure } from '../http/failure'
import type { Environment } from '../environment'
import { askHost, HostAway } from './ask-host'
import { optionalText, picture } from './trackers/shared-forms'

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

const identifier = z.union([z.number(), z.string()]).transform(String)

const githubUser = z
  .object({ id: identifier, login: z.string(), name: optionalText, avatar_url: picture, email: optionalText })
  .transform(({ id, login, name, avatar_url, email }) => ({ id, username: login, name, avatarUrl: avatar_url, email }))
const gitlabUser = z
  .object({ id: identifier, username: z.string(), name: optionalText, avatar_url: picture, email: optionalText })
  .transform(({ avatar_url, ...user }) => ({ ...user, avatarUrl: avatar_url }))

type HostEnvironment = Pick<Environment, 'hostServiceUrl' | 'githubClientId' | 'gitlabClientId'>

function dialectOf(instance: SourceControlInstance, { githubClientId, gitlabClientId }: HostEnvironment): Dialect {
  const origin = originOf(instance)
  if (instance.provider === 'github') {
    return {
      name: 'GitHub',
      api: 'https://api.github.com',
      clientId: githubClientId,
      scope: 'repo read:user',
      userSchema: githubUser,
      deviceCodeUrl: `${origin}/login/device/code`,
      tokenUrl: `${origin}/login/oauth/access_token`,
    }
  }
  return {
    name: 'GitLab',
    api: `${origin}/api/v4`,
    scope: 'api',
    userSchema: gitlabUser,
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
  verification_uri_complete: z
    .url({ protocol: /^https?$/ })
    .optional()
    .catch(undefined),
  expires_in: z.number(),
  interval: z.number().default(5),
})
type DeviceCode = z.output<typeof deviceCodeSchema>

const grantSchema = z.object({ access_token: z.string().min(1), refresh_token: optionalText, expires_in: z.number().nullish() })
/** A `refreshToken` gets another one when this one ends. */
export type Grant = { token: string; refreshToken?: string; expiresAt?: number }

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
    throw new HostAway(
      this.#dialect.name,
      `${this.#dialect.name} gave an answer that makes no sense (${status}). Is ${this.instance.instance} the right address?`,
    )
  }

  async #ask(
    url: string,
    { token, form }: { token?: string; form?: Record<string, string> },
  ): Promise<{ status: number; answer: unknown }> {
    const authorization = token && `Bearer ${token}`
    const { status, body } = await askHost(this.environment, { name: this.name, place: this.instance.instance, url, form, authorization })
    return { status, answer: parseJson(String(body)) }
  }
}

/** The host that a call names. */
export function requireInstance(named: SourceControlInstance): SourceControlInstance {
  const instance = normalizeInstance(named)
  if (!instance) throw new HttpFailure(400, `"${named.instance}" is not the address of a host.`)
  return instance
}
