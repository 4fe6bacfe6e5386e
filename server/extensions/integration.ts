/*
 * Keeps an account for each extension in its data folder and talks to the extension's service with
 * it. An account is bound to the place it was made for: `ownPart` hides it from any other when it
 * is read, and `#change` stamps the current place on what it writes. A token comes in through
 * `connect`, or through `beginSignIn` once the browser returns with a code. `request` renews it
 * where needed before `askService` sends it along.
 */
import { join } from 'node:path'
import { z } from 'zod'
import {
  extensionCallbackPath,
  extensionLimits,
  type FarAnswer,
  type FarRequest,
  type GuestIntegrationStatus,
} from '../../src/contract/extensions'
import { parseJson } from '../../src/lib/parse-json'
import { HttpFailure } from '../http/failure'
import { readAtMost } from '../http/read-at-most'
import { BrowserSignIns, readTokenGrant, type TokenGrant } from '../source-control/browser-sign-ins'
import { JsonFile } from '../storage/json-file'
import type { Extension } from './installed'

/**
 * `expiresAt` is in milliseconds, as it is compared with `Date.now()`. A token without it is never
 * renewed.
 */
const account = z.object({
  token: z.string().nullable(),
  /** Where it signs in. A later version of the extension may work with another service, which must not get it. */
  origin: z.string().default(''),
  username: z.string(),
  settings: z.record(z.string(), z.string()),
  refreshToken: z.string().optional(),
  expiresAt: z.number().optional(),
  /** What the user got when registering Morvalen at the service. */
  client: z.object({ id: z.string(), secret: z.string() }).optional(),
})
type Account = z.infer<typeof account>
const nobody: Account = { token: null, origin: '', username: '', settings: {} }

type Integration = ReturnType<typeof requireIntegration>

const longestRequest = 30_000
/** Each request has to end before its token does. */
const renewedBefore = 60_000

/** How extensions are signed in at the services they work with. Neither they nor any window ever learn a token. */
export class Integrations {
  readonly signIns = new BrowserSignIns(extensionCallbackPath)
  readonly #files = new Map<string, Promise<JsonFile<Account>>>()
  /**
   * Those under way, by the token that each replaces.
   */
  readonly #renewals = new Map<string, Promise<string>>()

  async status(extension: Extension): Promise<GuestIntegrationStatus> {
    const { token, username, settings, client } = await this.#read(extension)
    return { connection: { connected: token !== null, account: username }, settings, hasClient: client !== undefined }
  }

  /**
   * The token is tried at `check` before it is kept. 401 and 403 refuse it, and 500 or more leaves
   * the account as it was; any other status, even 404, lets it in.
   */
  async connect(extension: Extension, token: string, username: string | undefined, signal: AbortSignal): Promise<GuestIntegrationStatus> {
    const integration = requireIntegration(extension)
    const { name, check } = integration
    const access = { token, username: username ?? '' }
    // No header could carry others.
    const isSendable = /^[\x21-\x7e]+$/.test(token)
    // Without a `check` path a token is taken untried.
    const status = check && isSendable ? (await askService(integration, { method: 'GET', path: check }, access, signal)).status : 200
    if (!isSendable || status === 401 || status === 403)
      throw new HttpFailure(400, `${name} doesn’t accept this token.`, { code: 'INVALID_TOKEN' })
    if (status >= 500)
      throw new HttpFailure(502, `${name} could not check this token. Try again later.`, { code: 'HOST_UNREACHABLE', host: name })
    // The old refresh token and expiry have to go, or `#readFresh` would later replace this token
    // by renewing the former sign-in.
    return this.#change(extension, (held) => ({ ...withoutSignIn(held), ...access }))
  }

  disconnect(extension: Extension): Promise<GuestIntegrationStatus> {
    return this.#change(extension, withoutSignIn)
  }

  /** What is left out stays. */
  saveClient(extension: Extension, id: string | undefined, secret: string | undefined): Promise<GuestIntegrationStatus> {
    return this.#change(extension, (held) => {
      // The ID is required, the secret is not: `askForToken` leaves an empty one out.
      const client = { id: id ?? held.client?.id, secret: secret ?? held.client?.secret ?? '' }
      if (!client.id) throw new HttpFailure(400, 'The client ID is missing.')
      return { ...held, client: { ...client, id: client.id } }
    })
  }

  /** What is left out stays. */
  saveSettings(extension: Extension, settings: Record<string, string>): Promise<GuestIntegrationStatus> {
    // Goes by the fields of the manifest: values for others are not taken, and those that it no
    // longer names are dropped.
    const known = requireIntegration(extension).settings ?? []
    return this.#change(extension, (held) => ({
      ...held,
      settings: Object.fromEntries(known.map(({ id }) => [id, settings[id] ?? held.settings[id] ?? ''])),
    }))
  }

  /** `findAgain`: the extension as it is once the user has agreed. */
  async beginSignIn(extension: Extension, origin: string, findAgain: () => Extension): Promise<{ flowId: string; url: string }> {
    const integration = requireIntegration(extension)
    const { name, oauth } = integration
    const { client } = await this.#read(extension)
    if (!oauth || !client) throw new HttpFailure(400, `Morvalen isn’t registered at ${name} yet.`)
    // The callback runs when the browser comes back, which may be long after this method has
    // returned.
    const { flowId, query } = this.signIns.start(name, origin, async (proof) => {
      const grant = await askForToken(oauth.tokenUrl, client, proof)
      // Looked up only after the grant has come, for the extension may have been updated
      // meanwhile. If its API or token address is another by now, the grant is not saved.
      const now = findAgain()
      if (!grant || placeOf(requireIntegration(now)) !== placeOf(integration)) return false
      await this.#change(now, (held) => ({ ...withoutSignIn(held), ...grant }))
      return true
    })
    // This address may have a query of its own, such as `tenant=1`. `set` keeps it, except for
    // fields of the same name.
    const url = new URL(oauth.authorizeUrl)
    const asked = { ...query, client_id: client.id, ...(oauth.scopes && { scope: oauth.scopes.join(' ') }) }
    for (const [field, value] of Object.entries(asked)) url.searchParams.set(field, value)
    return { flowId, url: url.href }
  }

  /** To that one service, as the user who is signed in there. */
  async request(extension: Extension, request: FarRequest, signal: AbortSignal): Promise<FarAnswer> {
    const { token, username } = await this.#readFresh(extension)
    // With nobody signed in the request still goes out, without an `authorization` header.
    return askService(requireIntegration(extension), request, token === null ? null : { token, username }, signal)
  }

  /**
   * Takes the data folder, the key that `#open` uses. The file on disk stays.
   */
  forget(folder: string): void {
    this.#files.delete(folder)
  }

  /** With a token that still holds. */
  async #readFresh(extension: Extension): Promise<Account> {
    const held = await this.#read(extension)
    const { token, refreshToken, expiresAt } = held
    // With a refresh token, renewal starts a minute early: at 50 seconds left, `expiresAt` less
    // 60,000 lies 10 seconds in the past. Without one the token is used up to its end, since
    // `#renew` could only end the sign-in.
    if (token === null || !expiresAt || expiresAt - (refreshToken ? renewedBefore : 0) > Date.now()) return held
    // A refresh token is good for one use.
    const renewal = this.#renewals.get(token) ?? this.#renew(extension, held).finally(() => this.#renewals.delete(token))
    // No `await` lies between the lookup and this, so a second request joins the renewal that is
    // under way.
    this.#renewals.set(token, renewal)
    // Only the token is new here; the refresh token and expiry are still the old ones. `request`
    // uses neither.
    return { ...held, token: await renewal }
  }

  /** A service that gives no refresh token wants the user to sign in again. */
  async #renew(extension: Extension, { client, token, refreshToken }: Account): Promise<string> {
    const { name, oauth } = requireIntegration(extension)
    // Null if something is missing or the service refuses, which clears the sign-in below. If the
    // service is merely unable to answer, `askForToken` throws and the account stays.
    const grant =
      oauth && client && refreshToken
        ? await askForToken(oauth.tokenUrl, client, { grant_type: 'refresh_token', refresh_token: refreshToken })
        : null
    // The user may have signed out or in again meanwhile. Some services keep the refresh token that they gave first.
    await this.#change(extension, (held) => {
      if (held.token !== token) return held
      return grant ? { ...held, refreshToken, ...grant } : withoutSignIn(held)
    })
    // Thrown after the change, so that the expired sign-in is already cleared when the caller
    // learns of it.
    if (!grant) throw new HttpFailure(409, `The sign-in at ${name} has expired. Sign in again in the settings.`, { code: 'DISCONNECTED' })
    return grant.token
  }

  async #read(extension: Extension): Promise<Account> {
    return ownPart((await this.#open(extension.dataFolder)).value, extension)
  }

  async #change(extension: Extension, change: (held: Account) => Account): Promise<GuestIntegrationStatus> {
    const file = await this.#open(extension.dataFolder)
    // `ownPart` goes first, so no change builds on an account of another place. Thus the first
    // change after a move erases the old token and client from the file, while reading only hides
    // them.
    await file.change((value) => ({ ...change(ownPart(value, extension)), origin: placeOf(requireIntegration(extension)) }))
    return this.status(extension)
  }

  #open(folder: string): Promise<JsonFile<Account>> {
    const known = this.#files.get(folder) ?? JsonFile.open(join(folder, 'account.json'), nobody, account.parse)
    // Stored before it has opened, so that calls at the same time share one `JsonFile`.
    this.#files.set(folder, known)
    // A failed opening is not kept: the next call tries again.
    known.catch(() => this.#files.delete(folder))
    return known
  }
}

function requireIntegration({ manifest }: Extension) {
  const { integration } = manifest.contributes
  if (!integration) throw new HttpFailure(404, 'This extension works with no service on the internet.', { code: 'UNSUPPORTED' })
  return integration
}

/** Everything that gets a secret of the account. */
function placeOf({ apiOrigin, oauth }: Integration): string {
  // `authorizeUrl` is left out, as the browser takes neither the client secret nor a token there.
  return oauth ? `${apiOrigin} ${oauth.tokenUrl}` : apiOrigin
}

function ownPart(held: Account, extension: Extension): Account {
  // Settings outlive a move to another service. Token, refresh token and client do not.
  return held.origin === placeOf(requireIntegration(extension)) ? held : { ...nobody, settings: held.settings }
}

function withoutSignIn({ origin, settings, client }: Account): Account {
  // Names what stays. A field added to the account is lost on signing out unless it is listed
  // here.
  return { ...nobody, origin, settings, client }
}

type Access = Pick<Account, 'username'> & { token: string }

async function askService(
  integration: Integration,
  { method, path, query, body }: FarRequest,
  access: Access | null,
  signal: AbortSignal,
): Promise<FarAnswer> {
  const { apiOrigin, token: form } = integration
  const url = new URL(path, apiOrigin)
  // A `path` that is a full address, or begins with two slashes, replaces the host, so the
  // resolved origin is what counts. `apiOrigin` must have no slash at its end, or nothing would
  // match.
  if (url.origin !== apiOrigin) throw new HttpFailure(400, 'This path leads to another host.', { code: 'HOST_REJECTED' })
  for (const [name, value] of Object.entries(query ?? {})) url.searchParams.set(name, value)
  const headers: Record<string, string> = { accept: 'application/json', 'user-agent': 'Morvalen' }
  if (body !== undefined) headers['content-type'] = 'application/json'
  if (access) {
    const { token, username } = access
    // For user `ann` with token `t1`, basic gives `Basic YW5uOnQx`, which is `ann:t1` in base64.
    headers.authorization = form?.scheme === 'basic' ? `Basic ${Buffer.from(`${username}:${token}`).toString('base64')}` : `Bearer ${token}`
  }
  const answer = await send(url, { method, headers, body }, signal)
  // A refusal by the service, such as 401 or 404, is an answer like any other and goes back to the
  // caller.
  return { ...answer, body: answer.body.toString('utf8') }
}

/** Null: the service gives none. */
async function askForToken(
  tokenUrl: string,
  { id, secret }: NonNullable<Account['client']>,
  form: Record<string, string>,
): Promise<TokenGrant | null> {
  const body = new URLSearchParams({ ...form, client_id: id, ...(secret && { client_secret: secret }) })
  const { status, body: answer } = await send(new URL(tokenUrl), {
    method: 'POST',
    headers: { accept: 'application/json', 'user-agent': 'Morvalen' },
    body,
  })
  // A service that can't answer now may be able to tomorrow: that ends no sign-in.
  if (status >= 500 || status === 429) throw new HttpFailure(502, `${new URL(tokenUrl).host} can’t answer now.`, { code: 'HOST_REJECTED' })
  // Anything else counts as a refusal: `#renew` then ends the sign-in, and `beginSignIn` saves
  // nothing.
  return status === 200 ? readTokenGrant(parseJson(String(answer))) : null
}

async function send(url: URL, request: RequestInit, signal?: AbortSignal): Promise<{ status: number; body: Buffer }> {
  // 30 seconds for the whole exchange, as the signal also stops the reading of the body.
  const limit = AbortSignal.timeout(longestRequest)
  try {
    // Another host would get the token.
    const answer = await fetch(url, { ...request, redirect: 'manual', signal: signal ? AbortSignal.any([signal, limit]) : limit })
    return { status: answer.status, body: await readAtMost(answer, extensionLimits.answerBody) }
  } catch {
    // A timeout or a cancelled request ends up here too, with the same 502.
    throw new HttpFailure(502, `${url.host} cannot be reached.`, { code: 'HOST_REJECTED' })
  }
}
