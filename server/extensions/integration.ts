import { join } from 'node:path'
import { z } from 'zod'
import { extensionLimits, type FarAnswer, type FarRequest, type GuestIntegrationStatus } from '../../src/contract/extensions'
import { HttpFailure } from '../http/failure'
import { readAtMost } from '../http/read-at-most'
import { JsonFile } from '../storage/json-file'
import type { Extension } from './installed'

const account = z.object({
  token: z.string().nullable(),
  /** Where it signs in. A later version of the extension may work with another service, which must not get it. */
  origin: z.string().default(''),
  username: z.string(),
  settings: z.record(z.string(), z.string()),
})
type Account = z.infer<typeof account>
const nobody: Account = { token: null, origin: '', username: '', settings: {} }

const longestRequest = 30_000

/** How extensions are signed in at the services they work with. Neither they nor any window ever learn a token. */
export class Integrations {
  readonly #files = new Map<string, Promise<JsonFile<Account>>>()

  async status(extension: Extension): Promise<GuestIntegrationStatus> {
    const { token, username, settings } = await this.#read(extension)
    return { connection: { connected: token !== null, account: username }, settings }
  }

  async connect(extension: Extension, token: string, username = ''): Promise<GuestIntegrationStatus> {
    const { apiOrigin } = requireIntegration(extension)
    await (await this.#open(extension.dataFolder)).change((value) => ({ ...value, token, origin: apiOrigin, username }))
    return this.status(extension)
  }

  async disconnect(extension: Extension): Promise<GuestIntegrationStatus> {
    await (await this.#open(extension.dataFolder)).change((value) => ({ ...value, token: null, username: '' }))
    return this.status(extension)
  }

  async saveSettings(extension: Extension, settings: Record<string, string>): Promise<GuestIntegrationStatus> {
    const known = requireIntegration(extension).settings ?? []
    const kept = Object.fromEntries(known.map(({ id }) => [id, settings[id] ?? '']))
    await (await this.#open(extension.dataFolder)).change((value) => ({ ...value, settings: kept }))
    return this.status(extension)
  }

  /** To that one service, as the user who is signed in there. */
  async request(extension: Extension, { method, path, query, body }: FarRequest, signal: AbortSignal): Promise<FarAnswer> {
    const { apiOrigin, token: form } = requireIntegration(extension)
    const { token, username } = await this.#read(extension)
    const url = new URL(path, apiOrigin)
    if (url.origin !== apiOrigin) throw new HttpFailure(400, 'This path leads to another host.', { code: 'HOST_REJECTED' })
    for (const [name, value] of Object.entries(query ?? {})) url.searchParams.set(name, value)
    const headers: Record<string, string> = { accept: 'application/json', 'user-agent': 'Morvalen' }
    if (body !== undefined) headers['content-type'] = 'application/json'
    if (token !== null) headers.authorization = form?.scheme === 'basic' ? `Basic ${btoa(`${username}:${token}`)}` : `Bearer ${token}`
    try {
      // Another host would get the token.
      const answer = await fetch(url, { method, headers, body, redirect: 'manual', signal: AbortSignal.any([signal, AbortSignal.timeout(longestRequest)]) })
      return { status: answer.status, body: (await readAtMost(answer, extensionLimits.answerBody)).toString('utf8') }
    } catch {
      throw new HttpFailure(502, `${url.host} cannot be reached.`, { code: 'HOST_REJECTED' })
    }
  }

  forget(folder: string): void {
    this.#files.delete(folder)
  }

  async #read(extension: Extension): Promise<Account> {
    const { apiOrigin } = requireIntegration(extension)
    const { value } = await this.#open(extension.dataFolder)
    return value.origin === apiOrigin ? value : { ...nobody, settings: value.settings }
  }

  #open(folder: string): Promise<JsonFile<Account>> {
    const known = this.#files.get(folder) ?? JsonFile.open(join(folder, 'account.json'), nobody, account.parse)
    this.#files.set(folder, known)
    known.catch(() => this.#files.delete(folder))
    return known
  }
}

function requireIntegration({ manifest }: Extension) {
  const { integration } = manifest.contributes
  if (!integration) throw new HttpFailure(404, 'This extension works with no service on the internet.', { code: 'UNSUPPORTED' })
  return integration
}
