import { existsSync } from 'node:fs'
import { basename, dirname, join } from 'node:path'
import { z } from 'zod'
import type { GitIdentity } from '../../src/contract/git-identities'
import type { GitRemote } from '../../src/contract/git-network'
import {
  accountRefSchema,
  instanceKey,
  originOf,
  transportSchema,
  type AccountRef,
  type AuxiliaryEndpoint,
  type BindingRead,
  type BindingRemote,
  type ExpectedBinding,
  type RepositoryContext,
  type SourceControlInstance,
  type Transport,
} from '../../src/contract/source-control'
import { parseUrl } from '../../src/lib/parse-url'
import type { Checkout } from '../git/checkout'
import { addressesOf, hostOf, neverAsks, userOf } from '../git/network/remotes'
import { remember } from '../git/remember'
import { tryAskGit, tryGit } from '../git/run/run-git'
import { readHostNames } from '../git/ssh/host-names'
import { HttpFailure } from '../http/failure'
import { JsonFile } from '../storage/json-file'
import type { HostAccounts } from './accounts'
import { hostedRepositoryAt, listHostedRepositories } from './hosted-repositories'
import { readRepositoryContext, repositoryIdOf } from './repository-context'

const bindingSchema = z.object({
  revision: z.number(),
  root: z.string(),
  remotes: z.record(
    z.string(),
    z.object({
      choice: transportSchema,
      identityId: z.string().optional(),
      account: accountRefSchema.optional(),
      fetch: z.string(),
      push: z.string(),
    }),
  ),
  auxiliary: z.record(z.string(), z.object({ displayUrl: z.string(), choice: transportSchema })),
})

/** One for all worktrees of a repository. */
export type RepositoryBindings = {
  read(checkout: Checkout): Promise<BindingRead>
  /** Whom this remote is reached as. Rejects with a sentence for the user when that is not certain any more. */
  transportOf(checkout: Checkout, remote: string): Promise<Transport>
  /** Whom the address of a submodule or of large files is reached as. Without a choice of its own, as a remote at the same host. */
  transportOfPart(checkout: Checkout, kind: AuxiliaryEndpoint['kind'], endpoint: AuxiliaryEndpoint['endpoint']): Promise<Transport>
  /** Where nobody has chosen: the machine's own sign-in, and if it has none for these addresses, the account in use at their host. */
  transportAt(folder: string, addresses: readonly string[]): Promise<Transport>
  /** Rejects with the code "BINDING_CHANGED" when it is not what the user has seen. */
  change(checkout: Checkout, expected: ExpectedBinding, update: (held: StoredBinding) => StoredBinding): Promise<BindingRead>
  /** Whatever was reached with one ssh key is reached with the other one from then on. */
  exchangeKey(former: string, next: string): Promise<void>
  /** Whatever this identity was chosen for is written, and signed in to, with its account of today. */
  followIdentity(identity: Pick<GitIdentity, 'id' | 'account' | 'sshCredentialId'>): Promise<void>
  usesKey(sshCredentialId: string): boolean
}

/** Fingerprints are of the addresses as they were when somebody chose. */
export type StoredBinding = {
  revision: number
  /** The main checkout. */
  root: string
  remotes: Record<string, BoundTransport>
  /** By kind and fingerprint: "lfs 1f0c...". */
  auxiliary: Record<string, { displayUrl: string; choice: Transport }>
}

export type BoundTransport = {
  choice: Transport
  /** The identity that was chosen. */
  identityId?: string
  /** Who writes comments and pull requests there, however git signs in. */
  account?: AccountRef
  fetch: string
  push: string
}

const noteName = 'morvalen.binding'

export class BindingBook implements RepositoryBindings {
  private constructor(
    private readonly accounts: HostAccounts,
    private readonly file: JsonFile<Record<string, StoredBinding>>,
  ) {}

  static async open(dataDirectory: string, accounts: HostAccounts): Promise<BindingBook> {
    const path = join(dataDirectory, 'repository-bindings.json')
    const file = await JsonFile.open<Record<string, StoredBinding>>(path, {}, z.record(z.string(), bindingSchema).parse)
    void noteBindings(file.value)
    return new BindingBook(accounts, file)
  }

  /** Every folder in the sidebar asks. */
  async read(checkout: Checkout): Promise<BindingRead> {
    await this.#adopt(checkout)
    const context = await remember(checkout, 'repository context', async () => {
      const found = await readRepositoryContext(checkout)
      const addresses = found.remotes.map(({ fetch }) => fetch.displayUrl)
      await readHostNames(addresses.filter((address) => !hostedRepositoryAt(address, this.accounts.instances())))
      return found
    })
    return this.#describe(context, checkout)
  }

  async transportOf(checkout: Checkout, remote: string): Promise<Transport> {
    await this.#adopt(checkout)
    const { remotes } = await readRepositoryContext(checkout)
    const found = remotes.find(({ name }) => name === remote)
    const held = this.#find(checkout)
    const bound = found ? this.#choiceFor(held, found, remotes) : boundOf(held, remote)
    if (!bound) return this.transportAt(checkout.root, found ? addressesOf(found) : [], found && this.#namedFor(found, remotes))
    const readiness = found && this.#readinessOf(bound, found)
    if (readiness === 'ready') return bound.choice
    if (readiness === 'confirmation-required') throw unavailable(`The account or key that "${remote}" was reached with has been removed.`)
    throw unavailable(`"${remote}" leads elsewhere than when you chose whom it is reached as.`)
  }

  async transportOfPart(
    checkout: Checkout,
    kind: AuxiliaryEndpoint['kind'],
    { displayUrl, fingerprint }: AuxiliaryEndpoint['endpoint'],
  ): Promise<Transport> {
    await this.#adopt(checkout)
    const held = this.#find(checkout)
    const chosen = held.auxiliary[`${kind} ${fingerprint}`]
    if (chosen && this.#isGone(chosen)) throw unavailable(`The account or key that ${displayUrl} was reached with has been removed.`)
    if (chosen) return chosen.choice
    const { remotes } = await readRepositoryContext(checkout)
    return (
      this.#choiceAt(held, [displayUrl], remotes)?.choice ??
      this.transportAt(checkout.root, [displayUrl], this.#namedAt(displayUrl, remotes))
    )
  }

  async transportAt(folder: string, addresses: readonly string[], named?: AccountRef): Promise<Transport> {
    const [place, ...others] = new Set(addresses.map(placeOf))
    const account = place && others.length === 0 ? (named ?? this.accounts.inUseAt(place)) : null
    const user = named && this.accounts.userNameOf(named)
    if (!account || (await hasMachineSignIn(folder, addresses[0]!, user))) return { transport: 'system' }
    return { transport: 'https', credentialAccount: account }
  }

  async change(checkout: Checkout, expected: ExpectedBinding, update: (held: StoredBinding) => StoredBinding): Promise<BindingRead> {
    await this.#adopt(checkout)
    const context = await readRepositoryContext(checkout)
    const id = context.repositoryId
    await this.file.change((all) => {
      const held = this.#find(checkout)
      if (expected.expectedRepositoryId !== id || expected.expectedRevision !== held.revision) throw changedBinding()
      const next = update({ ...held, remotes: nameAnew(held, context.remotes) })
      return { ...all, [id]: { ...next, revision: held.revision + 1, root: mainFolderOf(checkout) } }
    })
    await noteBinding(checkout.root, id)
    return this.#describe(context, checkout)
  }

  usesKey(sshCredentialId: string): boolean {
    return Object.values(this.file.value).some((held) => choicesOf(held).some((bound) => isWithKey(bound, sshCredentialId)))
  }

  async exchangeKey(former: string, next: string): Promise<void> {
    const exchange = <Bound extends Bindable>(bound: Record<string, Bound>): Record<string, Bound> => {
      return mapValues(bound, (held) => (isWithKey(held, former) ? { ...held, choice: { transport: 'ssh', sshCredentialId: next } } : held))
    }
    await this.file.change((all) =>
      mapValues(all, (held) => {
        if (!choicesOf(held).some((bound) => isWithKey(bound, former))) return held
        return { ...held, remotes: exchange(held.remotes), auxiliary: exchange(held.auxiliary), revision: held.revision + 1 }
      }),
    )
  }

  async followIdentity({ id, account, sshCredentialId }: Pick<GitIdentity, 'id' | 'account' | 'sshCredentialId'>): Promise<void> {
    // Only its key was noted once.
    const isIt = (bound: BoundTransport) =>
      bound.identityId === undefined ? sshCredentialId !== null && isWithKey(bound, sshCredentialId) : bound.identityId === id
    const follow = (bound: BoundTransport): BoundTransport => {
      if (!isIt(bound)) return bound
      const { choice } = bound
      const isReachedAsIt = choice.transport === 'https' && account && instanceKey(choice.credentialAccount) === instanceKey(account)
      return { ...bound, account: account ?? undefined, choice: isReachedAsIt ? { ...choice, credentialAccount: account } : choice }
    }
    await this.file.change((all) =>
      mapValues(all, (held) => {
        const remotes = mapValues(held.remotes, follow)
        return JSON.stringify(remotes) === JSON.stringify(held.remotes) ? held : { ...held, remotes, revision: held.revision + 1 }
      }),
    )
  }

  /** The folders of the repositories that somebody has bound to this account. */
  repositoriesOf(account: AccountRef): string[] {
    const isIt = (other: AccountRef) => instanceKey(other) === instanceKey(account) && other.accountId === account.accountId
    const isReachedAsIt = ({ choice, account: writer }: Bindable) =>
      (writer !== undefined && isIt(writer)) || (choice.transport === 'https' && isIt(choice.credentialAccount))
    return Object.values(this.file.value).flatMap((held) =>
      choicesOf(held).some(isReachedAsIt) && existsSync(held.root) ? [held.root] : [],
    )
  }

  /** A folder that was renamed, moved or copied has brought git's settings along, which name what was chosen for it. */
  async #adopt(checkout: Checkout): Promise<void> {
    const id = repositoryIdOf(checkout)
    if (Object.hasOwn(this.file.value, id)) return
    const noted = await remember(checkout, 'noted binding', () => readNote(checkout.root))
    const held = Object.hasOwn(this.file.value, noted) ? this.file.value[noted] : undefined
    if (!held) return
    const { remotes } = await readRepositoryContext(checkout)
    // Another address may be that of another project.
    const isSame = ([, { fetch, push }]: [string, BoundTransport]) =>
      remotes.some((remote) => remote.fetch.fingerprint === fetch && remote.push.fingerprint === push)
    const own = { ...held, root: mainFolderOf(checkout), remotes: Object.fromEntries(Object.entries(held.remotes).filter(isSame)) }
    await this.file.change((all) => (Object.hasOwn(all, id) ? all : { ...all, [id]: own }))
    await noteBinding(checkout.root, id)
  }

  /** What was chosen for a remote. One that came later goes with those at its host, unless its address names somebody itself. */
  #choiceFor(held: StoredBinding, remote: GitRemote, remotes: readonly GitRemote[]): BoundTransport | undefined {
    const own = chosenFor(held, remote, remotes)
    if (own || this.#findNamed(remote)) return own
    const found = this.#choiceAt(held, addressesOf(remote), remotes) ?? this.#accountBeside(held, remote, remotes)
    return found && { ...found, fetch: remote.fetch.fingerprint, push: remote.push.fingerprint }
  }

  #choiceAt(held: StoredBinding, addresses: readonly string[], remotes: readonly GitRemote[]): BoundTransport | undefined {
    const [place, ...others] = new Set(addresses.map(placeOf))
    const siblings = remotes.flatMap((remote) => {
      const bound = chosenFor(held, remote, remotes)
      return bound && this.#readinessOf(bound, remote) === 'ready' && placeOf(remote.fetch.displayUrl) === place ? bound : []
    })
    return others.length === 0 ? onlyOne(siblings, ({ choice, account }) => JSON.stringify([choice, account])) : undefined
  }

  /** Also where the others at its host are reached by ssh and this one by the web, or the other way round, nobody else writes there. */
  #accountBeside(held: StoredBinding, remote: GitRemote, remotes: readonly GitRemote[]): Bindable | undefined {
    const host = hostedRepositoryAt(remote.fetch.displayUrl, this.accounts.instances())
    const writers = remotes
      .map((other) => ({ other, bound: chosenFor(held, other, remotes) }))
      .flatMap(({ other, bound }) => (bound && this.#readinessOf(bound, other) === 'ready' ? (writerOf(bound) ?? []) : []))
      .filter((writer) => host && instanceKey(writer) === instanceKey(host))
    const account = onlyOne(writers, ({ accountId }) => accountId)
    if (!account) return undefined
    const isOfWeb = addressesOf(remote).every((address) => placeOf(address) === originOf(account))
    return { account, choice: isOfWeb ? { transport: 'https', credentialAccount: account } : { transport: 'system' } }
  }

  /** The account here of the user whom the remote's address names. */
  #findNamed(remote: GitRemote): AccountRef | undefined {
    const user = userOf(remote)
    return (user && this.accounts.findUser(placeOf(remote.push.displayUrl), user)) || undefined
  }

  /** A remote whose address names nobody who is known here goes with those at its host. */
  #namedFor(remote: GitRemote, remotes: readonly GitRemote[]): AccountRef | undefined {
    return this.#findNamed(remote) ?? this.#namedAt(remote.push.displayUrl, remotes)
  }

  /** Whom the remotes at the host of this address name. */
  #namedAt(address: string, remotes: readonly GitRemote[]): AccountRef | undefined {
    const there = remotes.filter(({ push }) => placeOf(push.displayUrl) === placeOf(address))
    return onlyOne(
      there.flatMap((remote) => this.#findNamed(remote) ?? []),
      ({ accountId }) => accountId,
    )
  }

  #find(checkout: Checkout): StoredBinding {
    return this.file.value[repositoryIdOf(checkout)] ?? { revision: 1, root: mainFolderOf(checkout), remotes: {}, auxiliary: {} }
  }

  #describe(repository: RepositoryContext, checkout: Checkout): BindingRead {
    const held = this.#find(checkout)
    const choices = new Map(repository.remotes.map((remote) => [remote.name, this.#choiceFor(held, remote, repository.remotes)]))
    const remotes = repository.remotes.map((remote) => this.#describeRemote(remote, choices.get(remote.name)))
    const auxiliary = Object.entries(held.auxiliary).map(([key, { displayUrl, choice }]): AuxiliaryEndpoint => {
      const [kind, fingerprint = ''] = key.split(' ') as [AuxiliaryEndpoint['kind'], string?]
      const readiness = this.#isGone({ choice }) ? 'confirmation-required' : 'ready'
      return { kind, endpoint: { displayUrl, fingerprint }, ...describeChoice(choice), readiness }
    })
    const isReady = [...remotes, ...auxiliary].every(({ readiness }) => readiness === 'ready')
    const named = new Map(repository.remotes.map((remote) => [remote.name, this.#namedFor(remote, repository.remotes)]))
    const hosted = listHostedRepositories(repository.remotes, this.accounts.instances()).map((found) => {
      return { ...found, ...this.#accountFor(found, choices.get(found.remote), named.get(found.remote)) }
    })
    return { repository, revision: held.revision, state: isReady ? 'bound' : 'needs-attention', remotes, auxiliary, hosted }
  }

  /**
   * That of the identity that was chosen there, else of the user whom the address names, else the one in use. Nobody else takes the
   * place of a chosen one that has ended.
   */
  #accountFor(
    instance: SourceControlInstance,
    bound: BoundTransport | undefined,
    named: AccountRef | undefined,
  ): Pick<BindingRead['hosted'][number], 'accountId' | 'isBound'> {
    const chosen = (bound && writerOf(bound)) ?? named
    if (!chosen || instanceKey(chosen) !== instanceKey(instance)) {
      return { accountId: this.accounts.inUseAt(originOf(instance))?.accountId ?? null }
    }
    return { accountId: this.accounts.isValid(chosen) ? chosen.accountId : null, isBound: true }
  }

  #describeRemote(remote: GitRemote, bound: BoundTransport | undefined): BindingRemote {
    if (!bound) return { ...remote, mode: 'system', readiness: 'ready', inherited: true }
    return { ...remote, ...describeChoice(bound.choice), readiness: this.#readinessOf(bound, remote) }
  }

  #readinessOf(bound: BoundTransport, { fetch, push }: GitRemote): BindingRemote['readiness'] {
    if (this.#isGone(bound)) return 'confirmation-required'
    // Git signs in there by itself, wherever that is.
    if (bound.choice.transport === 'system') return 'ready'
    return bound.fetch === fetch.fingerprint && bound.push === push.fingerprint ? 'ready' : 'config-changed'
  }

  /** An account is the same when its user signs in again. Keys stay for as long as a repository needs them. */
  #isGone({ choice }: Bindable): boolean {
    return choice.transport === 'https' && !this.accounts.has(choice.credentialAccount)
  }
}

async function readNote(folder: string): Promise<string> {
  return (await tryAskGit(folder, ['config', '--get', noteName])).output.trim()
}

/** A repository that can't be written to goes without. */
async function noteBinding(folder: string, id: string): Promise<void> {
  if ((await readNote(folder)) !== id) await tryGit(folder, ['config', noteName, id])
}

/** Those that were bound before there were such notes. */
async function noteBindings(all: Readonly<Record<string, StoredBinding>>): Promise<void> {
  for (const [id, { root }] of Object.entries(all)) {
    if (existsSync(root)) await noteBinding(root, id).catch(() => {})
  }
}

/** Where they differ, none says who is meant. */
function onlyOne<Item>(items: readonly Item[], sameness: (item: Item) => string): Item | undefined {
  return new Set(items.map(sameness)).size === 1 ? items[0] : undefined
}

/** A repository may name a remote after something that every object has. */
function boundOf({ remotes }: StoredBinding, remote: string): BoundTransport | undefined {
  return Object.hasOwn(remotes, remote) ? remotes[remote] : undefined
}

/** In a terminal "origin" may get another name, for a fork to take its place. What was chosen for it goes along with its addresses. */
function chosenFor(held: StoredBinding, remote: GitRemote, remotes: readonly GitRemote[]): BoundTransport | undefined {
  const own = boundOf(held, remote.name)
  if (own && (isAt(remote, own) || !remotes.some((other) => isAt(other, own)))) return own
  const there = Object.values(held.remotes).filter((bound) => isAt(remote, bound))
  return onlyOne(there, ({ choice, account }) => JSON.stringify([choice, account]))
}

/** What was chosen, under the names of today: the next choice for "origin" must not take the place of what went along to another name. */
function nameAnew(held: StoredBinding, remotes: readonly GitRemote[]): StoredBinding['remotes'] {
  const isGone = ([name, bound]: [string, BoundTransport]) => !remotes.some((remote) => remote.name === name || isAt(remote, bound))
  const chosen = remotes.flatMap((remote): [string, BoundTransport][] => {
    const bound = chosenFor(held, remote, remotes)
    return bound ? [[remote.name, bound]] : []
  })
  return Object.fromEntries([...Object.entries(held.remotes).filter(isGone), ...chosen])
}

function isAt({ fetch, push }: GitRemote, bound: BoundTransport): boolean {
  return bound.fetch === fetch.fingerprint && bound.push === push.fingerprint
}

/** What one sign-in serves: an origin of the web, or a machine that is reached in another way. */
function placeOf(address: string): string {
  return /^https?:/i.test(address) ? (parseUrl(address)?.origin ?? address) : hostOf(address)
}

function unavailable(reason: string): HttpFailure {
  return new HttpFailure(409, reason, { code: 'AUTHENTICATION_REQUIRED' })
}

const longestLook = 10_000

/** `user`: only their own counts, as that of several people may be known there. */
async function hasMachineSignIn(folder: string, address: string, user?: string | null): Promise<boolean> {
  // One helper opens a window of its own.
  const variables = { ...neverAsks(), GCM_INTERACTIVE: 'never' }
  const options = { input: `url=${address}\n\n`, variables, signal: AbortSignal.timeout(longestLook) }
  const { output } = await tryGit(folder, ['credential', 'fill'], options)
  return /^password=./m.test(output) && (!user || output.split('\n').includes(`username=${user}`))
}

/** Worktrees come and go. */
function mainFolderOf({ sharedData }: Checkout): string {
  return basename(sharedData) === '.git' ? dirname(sharedData) : sharedData
}

type Bindable = { choice: Transport; account?: AccountRef }

/** Who writes comments and pull requests there. */
function writerOf({ account, choice }: Bindable): AccountRef | undefined {
  return account ?? (choice.transport === 'https' ? choice.credentialAccount : undefined)
}

function choicesOf({ remotes, auxiliary }: StoredBinding): Bindable[] {
  return [...Object.values(remotes), ...Object.values(auxiliary)]
}

function isWithKey({ choice }: Bindable, sshCredentialId: string): boolean {
  return choice.transport === 'ssh' && choice.sshCredentialId === sshCredentialId
}

function describeChoice(choice: Transport): Pick<BindingRemote, 'mode' | 'credentialId'> {
  if (choice.transport === 'https') return { mode: 'managed', credentialId: choice.credentialAccount.accountId }
  return choice.transport === 'ssh' ? { mode: 'managed', credentialId: choice.sshCredentialId } : { mode: choice.transport }
}

function mapValues<Value>(record: Record<string, Value>, change: (value: Value) => Value): Record<string, Value> {
  return Object.fromEntries(Object.entries(record).map(([key, value]) => [key, change(value)]))
}

function changedBinding(): HttpFailure {
  return new HttpFailure(409, 'Somebody has changed this meanwhile. Look at it again.', { code: 'BINDING_CHANGED' })
}
