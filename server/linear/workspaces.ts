/*
 * Keeps the workspaces of Linear that are signed in, together with their tokens, and puts the
 * right token to every question about one of them. Questions and pictures both get it from
 * tokenOf, which renews a token that is about to end. Changes build a new list and go through the
 * file, and they keep one workspace current as long as there are any. What status gives out is
 * only the describing part, never a token.
 */
import { join } from 'node:path'
import { z } from 'zod'
import { linearWorkspaceSchema, type LinearStatus, type LinearWorkspace } from '../../src/contract/linear'
import { HttpFailure } from '../http/failure'
import type { Environment } from '../environment'
import { HostAway } from '../source-control/ask-host'
import type { TokenGrant } from '../source-control/browser-sign-ins'
import { JsonFile } from '../storage/json-file'
import { askForLinearToken, askLinear, readLinearPicture } from './ask-linear'

/**
 * The workspace part goes out to the page; the rest stays on the server. A key that somebody typed
 * in has neither refresh token nor end. The end is in milliseconds, as it is compared with
 * Date.now().
 */
const storedWorkspace = z.object({
  workspace: linearWorkspaceSchema,
  token: z.string(),
  refreshToken: z.string().optional(),
  expiresAt: z.number().optional(),
})
type StoredWorkspace = z.output<typeof storedWorkspace>

const viewerSchema = z.object({
  viewer: z.object({ displayName: z.string(), email: z.string().nullish(), avatarUrl: z.string().nullish() }),
  organization: z.object({ id: z.string(), name: z.string(), urlKey: z.string() }),
})

/** Each request has to end before its token does. */
const renewedBefore = 60_000

/** The workspaces that somebody has signed in to, each with a sign-in of its own. */
export class LinearWorkspaces {
  /**
   * Renewals under way, by workspace. An entry goes as soon as its renewal has ended, well or
   * badly, so a failed one can be tried again.
   */
  readonly #renewals = new Map<string, Promise<string>>()

  private constructor(
    private readonly environment: Environment,
    private readonly file: JsonFile<StoredWorkspace[]>,
  ) {}

  /** Only the user can read the file. */
  static async open(environment: Environment): Promise<LinearWorkspaces> {
    const path = join(environment.dataDirectory, 'linear-workspaces.json')
    return new LinearWorkspaces(environment, await JsonFile.open<StoredWorkspace[]>(path, [], z.array(storedWorkspace).parse))
  }

  /**
   * Answers from memory without asking Linear. The way through the browser is offered only if the
   * server has a client id.
   */
  status(problem?: string): LinearStatus {
    return {
      workspaces: this.file.value.map(({ workspace }) => workspace),
      methods: this.environment.linearClientId ? ['browser', 'token'] : ['token'],
      ...(problem && { problem }),
    }
  }

  /** Asks Linear about each. Where it can't be asked, they stay as they are. */
  async check(): Promise<LinearStatus> {
    // All are asked side by side, and each deals with its own refusal, so one bad token doesn't
    // hide the state of the others.
    const problems = await Promise.all(
      this.file.value.map(async ({ workspace: { id } }) => {
        try {
          const described = await this.#describe(await this.tokenOf(id))
          // Also brings back a workspace that was marked invalid, and picks up a new name or key.
          await this.#update(id, { status: 'valid', name: described.name, urlKey: described.urlKey, user: described.user })
        } catch (error) {
          // Not reaching Linear says nothing about the token. Every other failure, an expired
          // sign-in among them, marks the workspace as invalid.
          if (error instanceof HostAway) return error.message
          await this.#update(id, { status: 'invalid' })
        }
        return undefined
      }),
    )
    // Of several problems only the first is shown, in the order of the list.
    return this.status(problems.find((problem) => problem !== undefined))
  }

  /** The new one becomes current. Rejects when Linear doesn't take the token. */
  async add(grant: TokenGrant): Promise<void> {
    // Comes before the change, so a token that Linear refuses never gets into the file.
    const described = await this.#describe(grant.token)
    await this.file.change((all) => {
      const others = all.map((stored) => ({ ...stored, workspace: { ...stored.workspace, current: false } }))
      const added: StoredWorkspace = { ...grant, workspace: { ...described, current: true, status: 'valid' } }
      // Signing in again replaces the entry at its old place, token and all: north added again to
      // [north, sun] stays first and becomes current.
      const known = others.findIndex(({ workspace }) => workspace.id === described.id)
      return known < 0 ? [...others, added] : others.with(known, added)
    })
  }

  async activate(id: string): Promise<void> {
    // Without this, an unknown id would leave no workspace current.
    this.#require(id)
    await this.file.change((all) =>
      all.map((stored) => ({ ...stored, workspace: { ...stored.workspace, current: stored.workspace.id === id } })),
    )
  }

  async remove(id: string): Promise<void> {
    await this.file.change((all) => {
      const rest = all.filter(({ workspace }) => workspace.id !== id)
      // If the current one has left, the first of the rest takes its place. If it is still there,
      // or nobody is left, the list stands as it is.
      const [first, ...others] = rest
      if (!first || rest.some(({ workspace }) => workspace.current)) return rest
      return [{ ...first, workspace: { ...first.workspace, current: true } }, ...others]
    })
  }

  /** The one whose key stands in the address of an issue. */
  findByKey(urlKey: string): string {
    // Case doesn't matter, since the key comes from an address.
    const found = this.file.value.find(({ workspace }) => workspace.urlKey.toLowerCase() === urlKey.toLowerCase())
    if (!found) throw new HttpFailure(404, `Nobody is signed in to the workspace "${urlKey}" of Linear.`, { code: 'ACCOUNT_UNAVAILABLE' })
    return found.workspace.id
  }

  /** A question about one workspace. */
  async ask<Schema extends z.ZodType>(
    id: string,
    query: string,
    variables: Record<string, unknown>,
    schema: Schema,
  ): Promise<z.output<Schema>> {
    return askLinear(this.environment, await this.tokenOf(id), query, variables, schema)
  }

  async readPicture(id: string, address: string): Promise<Response> {
    return readLinearPicture(this.environment, await this.tokenOf(id), address)
  }

  /**
   * Gives a token that lasts at least another minute where its end is known and it can be renewed.
   * With 90 seconds left it is used as it is; with 50 it is renewed first.
   */
  async tokenOf(id: string): Promise<string> {
    const { token, refreshToken, expiresAt } = this.#require(id)
    if (!refreshToken || !expiresAt || expiresAt - renewedBefore > Date.now()) return token
    // A refresh token is good for one use.
    const renewal = this.#renewals.get(id) ?? this.#renew(id, refreshToken).finally(() => this.#renewals.delete(id))
    // Nothing is awaited since the lookup above, so questions asked at the same time wait for one
    // renewal and don't spend the refresh token twice.
    this.#renewals.set(id, renewal)
    return renewal
  }

  async #renew(id: string, refreshToken: string): Promise<string> {
    const form = { grant_type: 'refresh_token', refresh_token: refreshToken, client_id: this.environment.linearClientId ?? '' }
    const grant = await askForLinearToken(this.environment, form)
    // Null means that Linear refused. If the request itself fails, the error passes through here
    // and the workspace keeps its status.
    if (!grant) {
      await this.#update(id, { status: 'invalid' })
      throw new HttpFailure(409, 'The sign-in at Linear has expired. Sign in again in the settings.', { code: 'AUTHENTICATION_REQUIRED' })
    }
    // Looks for the refresh token and not for the id: if somebody has signed in again meanwhile,
    // the newer sign-in isn't overwritten, and a removed workspace doesn't come back.
    const keep = (all: StoredWorkspace[]) =>
      all.map((stored) => (stored.refreshToken === refreshToken ? { workspace: stored.workspace, ...grant } : stored))
    // The former sign-in is used up: the new one counts also where it can't be written down.
    await this.file.change(keep).catch(() => (this.file.value = keep(this.file.value)))
    return grant.token
  }

  /**
   * One question tells both whose token it is and which workspace it opens. A missing email or
   * picture is left out instead of being kept as null.
   */
  async #describe(token: string): Promise<Omit<LinearWorkspace, 'current' | 'status'>> {
    const query = 'query { viewer { displayName email avatarUrl } organization { id name urlKey } }'
    const { viewer, organization } = await askLinear(this.environment, token, query, {}, viewerSchema)
    const { displayName, email, avatarUrl } = viewer
    return { ...organization, user: { name: displayName, ...(email && { email }), ...(avatarUrl && { avatarUrl }) } }
  }

  async #update(id: string, change: Partial<LinearWorkspace>): Promise<void> {
    await this.file.change((all) => {
      const position = all.findIndex(({ workspace }) => workspace.id === id)
      const stored = all[position]
      // The workspace may have been removed while Linear was being asked; then there is nothing to
      // change.
      if (!stored) return all
      const workspace = { ...stored.workspace, ...change }
      return JSON.stringify(workspace) === JSON.stringify(stored.workspace) ? all : all.with(position, { ...stored, workspace })
    })
  }

  /**
   * Looks in memory at each call, so a workspace that has been removed is refused from the next
   * question on.
   */
  #require(id: string): StoredWorkspace {
    const found = this.file.value.find(({ workspace }) => workspace.id === id)
    if (!found) throw new HttpFailure(404, 'Nobody is signed in to this workspace of Linear any more.', { code: 'ACCOUNT_UNAVAILABLE' })
    return found
  }
}
