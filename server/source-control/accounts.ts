import { join } from 'node:path'
import { z } from 'zod'
import {
  accountSchema,
  githubInstance,
  gitlabInstance,
  instanceKey,
  instanceSchema,
  originOf,
  type AccountRef,
  type HostUser,
  type SourceControlInstance,
} from '../../src/contract/source-control'
import { HttpFailure } from '../http/failure'
import type { Environment } from '../environment'
import { JsonFile } from '../storage/json-file'
import { HostAway } from './ask-host'
import { type Grant, HostApi } from './host-api'
import { readCliToken } from './host-cli'
import { forgetSignIn, signInVariables, writeSignIn } from './git-sign-in'

const plainAccount = accountSchema.omit({ repositories: true })
type PlainAccount = z.output<typeof plainAccount>
const storedAccount = z.object({
  ...instanceSchema.shape,
  account: plainAccount,
  token: z.string(),
  refreshToken: z.string().optional(),
  expiresAt: z.number().optional(),
})
type StoredAccount = z.output<typeof storedAccount>

/** A transfer takes a while, and its token has to last. */
const renewedBefore = 10 * 60_000

const isAt = (instance: SourceControlInstance) => (stored: SourceControlInstance) => instanceKey(stored) === instanceKey(instance)

/** In milliseconds, between two looks at a tool that names nobody. */
const cliPause = 10_000

/** What the other rooms know of the accounts at GitHub and GitLab. */
export type HostAccounts = {
  /** The hosts that are known here. */
  instances(): SourceControlInstance[]
  has(account: AccountRef): boolean
  /** The host took the account's token when it was asked last. */
  isValid(account: AccountRef): boolean
  /** Null: it has been removed. */
  userNameOf(account: AccountRef): string | null
  /** The one that serves web addresses of this origin where nobody has named another. */
  inUseAt(origin: string): AccountRef | null
  /** Null: nobody of that name is known at this origin. */
  findUser(origin: string, name: string): AccountRef | null
  /** What makes git sign in as this account, at its host and nowhere else. The token itself is not among it. */
  gitVariables(account: AccountRef): Promise<Record<string, string>>
}

export class AccountBook implements HostAccounts {
  readonly #renewals = new Map<string, Promise<string>>()

  /** The hosts whose command-line tool is signed in. */
  readonly #foundClis = new Set<string>()
  /** Whose the last token of such a tool is. It may hand out another user's at any time. */
  readonly #cliUsers = new Map<string, { token: string; user: HostUser }>()
  /** When each was looked at last because its account had ended. */
  readonly #cliLooks = new Map<string, number>()

  private constructor(
    private readonly environment: Environment,
    private readonly file: JsonFile<StoredAccount[]>,
    private readonly unusedClis: JsonFile<string[]>,
  ) {}

  /** Only the user can read the file. */
  static async open(environment: Environment): Promise<AccountBook> {
    const pathOf = (name: string) => join(environment.dataDirectory, name)
    const file = await JsonFile.open<StoredAccount[]>(pathOf('host-accounts.json'), [], z.array(storedAccount).parse)
    return new AccountBook(environment, file, await JsonFile.open<string[]>(pathOf('unused-host-clis.json'), [], z.array(z.string()).parse))
  }

  apiOf(instance: SourceControlInstance): HostApi {
    return new HostApi(instance, this.environment)
  }

  /** The two that everybody knows, and those with an account. */
  instances(): SourceControlInstance[] {
    const all = [githubInstance, gitlabInstance, ...this.file.value.map(({ provider, instance }) => ({ provider, instance }))]
    return [...new Map(all.map((instance) => [instanceKey(instance), instance])).values()]
  }

  has(account: AccountRef): boolean {
    return this.#find(account) !== undefined
  }

  isValid(account: AccountRef): boolean {
    return this.#looksValid(this.#find(account))
  }

  /** A command-line tool that had lost sight of its keys may have them again: then the next question finds its account valid. */
  #looksValid(stored: StoredAccount | undefined): boolean {
    if (!stored || stored.account.status === 'valid') return stored !== undefined
    const key = instanceKey(stored)
    if (stored.account.source === 'cli' && Date.now() - (this.#cliLooks.get(key) ?? 0) > cliPause) {
      this.#cliLooks.set(key, Date.now())
      void this.#followCli({ provider: stored.provider, instance: stored.instance }).catch(() => {})
    }
    return false
  }

  userNameOf(account: AccountRef): string | null {
    return this.#find(account)?.account.user.username ?? null
  }

  inUseAt(origin: string): AccountRef | null {
    const found = this.file.value.find((stored) => originOf(stored) === origin && stored.account.current)
    return found && this.#looksValid(found) ? { provider: found.provider, instance: found.instance, accountId: found.account.id } : null
  }

  findUser(origin: string, name: string): AccountRef | null {
    const isMeant = ({ account }: StoredAccount) => account.user.username.toLowerCase() === name.toLowerCase()
    const found = this.file.value.find((stored) => originOf(stored) === origin && isMeant(stored))
    return found ? { provider: found.provider, instance: found.instance, accountId: found.account.id } : null
  }

  /** The accounts at one host, in the order in which they came. */
  list(instance: SourceControlInstance): PlainAccount[] {
    return this.file.value.filter(isAt(instance)).map(({ account }) => account)
  }

  /** Asks the host about each account. Answers why it can't be asked, if so: then they stay as they are. */
  async check(instance: SourceControlInstance): Promise<string | null> {
    const own = this.list(instance).filter(({ source }) => source !== 'cli')
    const checks = [this.#followCli(instance), ...own.map(({ id }) => this.#check({ ...instance, accountId: id }))]
    const problems = await Promise.all(
      checks.map((check) =>
        check.then(
          () => null,
          (error: unknown) => {
            if (error instanceof HostAway) return error.message
            throw error
          },
        ),
      ),
    )
    return problems.find((problem) => problem !== null) ?? null
  }

  async #check(ref: AccountRef): Promise<void> {
    const token = await this.tokenOf(ref).catch((error: unknown) => {
      if (error instanceof HostAway) throw error
      return null
    })
    const user = token === null ? null : await this.apiOf(ref).readUser(token)
    // Signed in anew meanwhile.
    if (token !== null && this.#find(ref)?.token !== token) return
    await this.#update(ref, { status: user ? 'valid' : 'invalid', ...(user && { user }) })
  }

  /** Undefined: nobody is signed in with it. */
  cliOf(instance: SourceControlInstance): { isUsed: boolean } | undefined {
    const key = instanceKey(instance)
    const isKnown = this.#foundClis.has(key) || this.list(instance).some(({ source }) => source === 'cli')
    return isKnown ? { isUsed: !this.unusedClis.value.includes(key) } : undefined
  }

  async useCli(instance: SourceControlInstance, isUsed: boolean): Promise<void> {
    const key = instanceKey(instance)
    await this.unusedClis.change((keys) => [...keys.filter((other) => other !== key), ...(isUsed ? [] : [key])])
    await this.#followCli(instance)
  }

  /** Null: the host takes the token no more. */
  async #readCliUser(instance: SourceControlInstance, token: string): Promise<HostUser | null> {
    const known = this.#cliUsers.get(instanceKey(instance))
    if (known?.token === token) return known.user
    const user = await this.apiOf(instance).readUser(token)
    if (user) this.#cliUsers.set(instanceKey(instance), { token, user })
    return user
  }

  /**
   * Whoever is signed in with the host's command-line tool has an account here until somebody else is. A tool that names nobody may only
   * have lost sight of its keys for a moment.
   */
  async #followCli(instance: SourceControlInstance): Promise<void> {
    const key = instanceKey(instance)
    const token = await readCliToken(instance)
    if (token) this.#foundClis.add(key)
    else this.#foundClis.delete(key)
    const held = this.list(instance).find(({ source }) => source === 'cli')
    if (!this.cliOf(instance)?.isUsed) {
      if (held) await this.remove({ ...instance, accountId: held.id })
      return
    }
    // Asked anew each time: the token may have ended.
    this.#cliUsers.delete(key)
    const user = token ? await this.#readCliUser(instance, token) : null
    if (user) await this.#putCliAccount(instance, user)
    else if (held) await this.#update({ ...instance, accountId: held.id }, { status: 'invalid' })
  }

  /** In the place of the tool's former user, also as the account in use. */
  async #putCliAccount(instance: SourceControlInstance, user: HostUser): Promise<void> {
    let former: PlainAccount | undefined
    await this.file.change((all) => {
      const isHere = isAt(instance)
      const position = all.findIndex((stored) => isHere(stored) && stored.account.source === 'cli')
      former = all[position]?.account
      const isCurrent = former?.current ?? !all.some((stored) => isHere(stored) && stored.account.current)
      // Signed in here as well, the same user needs no tool.
      if (all.some((stored) => isHere(stored) && stored.account.id === user.id && stored.account.source !== 'cli')) {
        if (!former) return all
        const others = all.toSpliced(position, 1)
        return isCurrent ? putInUse(others, { ...instance, accountId: user.id }) : others
      }
      const account: PlainAccount = { id: user.id, status: 'valid', current: isCurrent, source: 'cli', user }
      const added: StoredAccount = { ...instance, token: '', account }
      if (position < 0) return [...all, added]
      return JSON.stringify(former) === JSON.stringify(account) ? all : all.with(position, added)
    })
    if (former && former.id !== user.id) await forgetSignIn(this.environment.dataDirectory, { ...instance, accountId: former.id })
  }

  async #update({ accountId, ...instance }: AccountRef, change: Partial<PlainAccount>): Promise<void> {
    await this.file.change((all) => {
      const position = all.findIndex((stored) => isAt(instance)(stored) && stored.account.id === accountId)
      const stored = all[position]
      if (!stored) return all
      const account = { ...stored.account, ...change }
      return JSON.stringify(account) === JSON.stringify(stored.account) ? all : all.with(position, { ...stored, account })
    })
  }

  /** A new one is in use from then on. Whose user has signed in before keeps the place and the id, and leaves another one in use. */
  async add(instance: SourceControlInstance, grant: Grant, user: HostUser): Promise<void> {
    const added: StoredAccount = { ...instance, ...grant, account: { id: user.id, status: 'valid', current: true, user } }
    await this.file.change((all) => {
      const own = all.filter(isAt(instance))
      const known = own.find(({ account }) => account.id === user.id)
      const inUse = known && own.find(({ account }) => account.current && account.status === 'valid')
      const next = known ? all.with(all.indexOf(known), added) : [...all, added]
      return putInUse(next, { ...instance, accountId: inUse?.account.id ?? user.id })
    })
  }

  async activate(ref: AccountRef): Promise<void> {
    if (!this.has(ref)) throw goneAccount()
    await this.file.change((all) => putInUse(all, ref))
  }

  async remove({ accountId, ...instance }: AccountRef): Promise<void> {
    await this.file.change((all) => {
      const rest = all.filter((stored) => !(isAt(instance)(stored) && stored.account.id === accountId))
      const next = rest.findIndex(isAt(instance))
      if (next < 0 || rest.some((stored) => isAt(instance)(stored) && stored.account.current)) return rest
      return rest.with(next, { ...rest[next]!, account: { ...rest[next]!.account, current: true } })
    })
    await forgetSignIn(this.environment.dataDirectory, { accountId, ...instance })
  }

  async gitVariables(ref: AccountRef): Promise<Record<string, string>> {
    const token = await this.tokenOf(ref)
    const stored = this.#find(ref)
    if (!stored) throw goneAccount()
    const file = await writeSignIn(this.environment.dataDirectory, ref, { user: stored.account.user.username, token })
    // Removed meanwhile.
    if (!this.has(ref)) {
      await forgetSignIn(this.environment.dataDirectory, ref)
      throw goneAccount()
    }
    return signInVariables(originOf(ref), file)
  }

  /** A token that is still good for a while. Rejects when the host takes none any more. */
  async tokenOf(ref: AccountRef): Promise<string> {
    const stored = this.#find(ref)
    if (!stored) throw goneAccount()
    if (stored.account.source === 'cli') return this.#cliTokenOf(ref, stored.account)
    if (!stored.refreshToken || !stored.expiresAt || stored.expiresAt - renewedBefore > Date.now()) return stored.token
    // A refresh token is good for one use.
    const key = `${instanceKey(ref)} ${ref.accountId}`
    const renewal = this.#renewals.get(key) ?? this.#renew(ref, stored.refreshToken).finally(() => this.#renewals.delete(key))
    this.#renewals.set(key, renewal)
    return renewal
  }

  /** Nothing goes out under another name than the one that the user sees. */
  async #cliTokenOf({ accountId, ...instance }: AccountRef, { user }: PlainAccount): Promise<string> {
    const token = await readCliToken(instance)
    const owner = token && (await this.#readCliUser(instance, token))
    if (token && owner && owner.id === accountId) return token
    await this.#followCli(instance)
    const host = originOf(instance).replace(/^https?:\/\//, '')
    if (!owner) throw endedSignIn(`The command-line tool of ${host} isn’t signed in any more. Sign in there again.`)
    const names = { host, user: owner.username, former: user.username }
    throw new HttpFailure(409, `The command-line tool of ${host} works for ${names.user} by now, not for ${names.former}.`, {
      code: 'ACCOUNT_SWITCHED',
      ...names,
    })
  }

  async #renew(ref: AccountRef, refreshToken: string): Promise<string> {
    const grant = await this.apiOf(ref).renew(refreshToken)
    if (typeof grant === 'string') {
      await this.#update(ref, { status: 'invalid' })
      throw endedSignIn(`The sign-in at ${ref.instance} has expired. Sign in again in the settings.`)
    }
    const keep = (all: StoredAccount[]) =>
      all.map((stored) => (stored.refreshToken === refreshToken ? { ...stored, expiresAt: undefined, ...grant } : stored))
    // The former one is used up: this one counts also where it can't be written down.
    await this.file.change(keep).catch(() => (this.file.value = keep(this.file.value)))
    return grant.token
  }

  #find({ accountId, ...instance }: AccountRef): StoredAccount | undefined {
    return this.file.value.find((stored) => isAt(instance)(stored) && stored.account.id === accountId)
  }
}

/** One account is in use at each host. */
function putInUse(all: readonly StoredAccount[], { accountId, ...instance }: AccountRef): StoredAccount[] {
  const put = (stored: StoredAccount) => ({ ...stored, account: { ...stored.account, current: stored.account.id === accountId } })
  return all.map((stored) => (isAt(instance)(stored) ? put(stored) : stored))
}

const endedSignIn = (reason: string) => new HttpFailure(409, reason, { code: 'AUTHENTICATION_REQUIRED' })

function goneAccount(): HttpFailure {
  return new HttpFailure(404, 'This account has been removed.', { code: 'ACCOUNT_UNAVAILABLE' })
}
