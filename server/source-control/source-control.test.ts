import { chmodSync, cpSync, existsSync, mkdirSync, readdirSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import {
  gitlabInstance,
  normalizeInstance,
  type AuthStatus,
  type BindingRead,
  type DeviceResult,
  type DeviceSignIn,
} from '../../src/contract/source-control'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import { requireCheckout } from '../git/checkout'
import { neverAsks } from '../git/network/remotes'
import { tryGit } from '../git/run/run-git'
import type { StoredBinding } from './bindings'
import { sourceControlRoom } from './routes'
import { startHostService } from './test-host-service'

let room: TestRoom
let host: Awaited<ReturnType<typeof startHostService>>
let served: string
const told: unknown[] = []

const github = { provider: 'github', instance: 'github.com' } as const
/** The service speaks for itself, too, as a GitLab on this machine. */
const gitlab = () => ({ provider: 'gitlab', instance: host.address }) as const

beforeEach(async () => {
  const log = { info: (...words: unknown[]) => void told.push(words), warn: (...words: unknown[]) => void told.push(words) }
  room = await serveTestRoom([sourceControlRoom], { log })
  served = join(room.disk, 'served')
  host = await startHostService(served)
  Object.assign(room.services.environment, { hostServiceUrl: host.address, githubClientId: 'registered' })
  vi.stubEnv('HOME', room.disk)
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'git.config'))
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await room.close()
  await host.close()
})

const calls = '/api/source-control'
const giveToken = (instance: object, token: string) => room.call<AuthStatus>('POST', `${calls}/auth/token`, {}, { ...instance, token })
const readStatus = async (instance: Record<string, string>) => (await room.call<AuthStatus>('GET', `${calls}/auth/status`, instance)).body
const remove = async (instance: object, accountId: string) =>
  (await room.call<AuthStatus>('DELETE', `${calls}/auth`, {}, { ...instance, accountId })).body
const summaryOf = ({ accounts }: AuthStatus) =>
  accounts.map(({ user, status, current }) => `${user.username} ${status}${current ? ' current' : ''}`)

test.each([
  ['gitlab', 'code.example.org', 'https://code.example.org'],
  ['gitlab', ' http://localhost:8080/ ', 'http://localhost:8080'],
  ['gitlab', 'http://code.example.org', null],
  ['gitlab', 'https://example.org/gitlab', null],
  ['gitlab', 'https://ada:secret@example.org', null],
  ['gitlab', 'https://example.org?x', null],
  ['gitlab', 'not a host', null],
  ['github', 'https://GitHub.com.', 'github.com'],
  ['github', 'github.example.org', null],
] as const)('the %s host %j is %j', (provider, instance, expected) => {
  expect(normalizeInstance({ provider, instance })?.instance ?? null).toBe(expected)
})

test('accounts are added with tokens, chosen and removed, and their tokens go out nowhere', async () => {
  for (const instance of [github, gitlab()]) {
    expect(summaryOf((await giveToken(instance, ' token-ada ')).body)).toEqual(['ada valid current'])
    expect(summaryOf((await giveToken(instance, 'token-ben')).body)).toEqual(['ada valid', 'ben valid current'])
  }
  expect((await giveToken(github, 'wrong')).body).toMatchObject({ code: 'INVALID_TOKEN' })
  expect((await giveToken(github, 'token-ada\nHost: x')).body).toMatchObject({ code: 'INVALID_TOKEN' })

  const [ada, ben] = (await readStatus(github)).accounts.map(({ id }) => id) as [string, string]
  await room.call('POST', `${calls}/auth/activate`, {}, { ...github, accountId: ada })
  expect(summaryOf(await readStatus(github))).toEqual(['ada valid current', 'ben valid'])
  // Signing in again is no wish to write as somebody else.
  expect(summaryOf((await giveToken(github, 'token-ben-new')).body)).toEqual(['ada valid current', 'ben valid'])
  expect(summaryOf(await remove(github, ada))).toEqual(['ben valid current'])
  await remove(github, ben)
  const { hosts } = (await room.call<{ hosts: AuthStatus[] }>('GET', `${calls}/hosts`)).body
  expect(hosts.map((status) => `${status.instance}: ${status.accounts.length}`)).toEqual([
    'github.com: 0',
    'https://gitlab.com: 0',
    `${host.address}: 2`,
  ])

  const answers = [await readStatus(gitlab()), told]
  expect(JSON.stringify(answers)).not.toContain('token-')
  const file = join(room.disk, 'data/host-accounts.json')
  expect(statSync(file).mode & 0o777).toBe(0o600)
  expect(readFileSync(file, 'utf8')).not.toMatch(/github/)
})

test('a token that has ended makes its account invalid, and a host that is away changes nothing', async () => {
  await giveToken(github, 'token-ada')
  for (const trouble of [503, 429, 403, 302, 401]) {
    host.trouble = trouble
    expect(await readStatus(github)).toMatchObject({ isUnreachable: true, problem: expect.any(String), accounts: [{ status: 'valid' }] })
    expect((await giveToken(github, 'token-ben')).body).toMatchObject({ code: expect.stringMatching(/HOST_UNREACHABLE|RATE_LIMITED/) })
  }
  host.trouble = null
  host.refusedTokens.add('token-ada')
  expect(await readStatus(github)).toMatchObject({ isUnreachable: false, accounts: [{ status: 'invalid' }] })
  // Signing in again is the remedy, and what was bound to the account stays so.
  expect((await giveToken(github, 'token-ada-new')).body.accounts).toMatchObject([{ id: '1', status: 'valid' }])
})

test('who is signed in with the host’s command-line tool has an account until that is switched off', async () => {
  const token = join(room.disk, 'token')
  room.put({ token: 'token-ada\n', 'bin/gh': `#!/bin/sh\n[ "$*" = "auth token --hostname github.com" ] && cat ${token}\n` })
  chmodSync(join(room.disk, 'bin/gh'), 0o755)
  vi.stubEnv('PATH', `${join(room.disk, 'bin')}${delimiter}${process.env.PATH}`)
  const use = async (isUsed: boolean) => (await room.call<AuthStatus>('POST', `${calls}/auth/cli`, {}, { ...github, isUsed })).body

  expect(await readStatus(github)).toMatchObject({
    cli: { isUsed: true },
    accounts: [{ source: 'cli', current: true, user: { username: 'ada' } }],
  })
  const ada = { ...github, accountId: '1' }
  expect(await room.services.accounts.gitVariables(ada)).toHaveProperty('MORVALEN_SIGN_IN')
  expect(readFileSync(join(room.disk, 'data/host-accounts.json'), 'utf8')).not.toContain('token-')
  expect([await use(false), await readStatus(github)]).toMatchObject([{ cli: { isUsed: false }, accounts: [] }, { accounts: [] }])
  expect(summaryOf(await use(true))).toEqual(['ada valid current'])
  // With a token of its own the account does without the tool.
  await giveToken(github, 'token-ada')
  rmSync(token)
  expect(await readStatus(github)).toMatchObject({ accounts: [{ status: 'valid' }] })
})

test('nothing goes out as somebody else when the command-line tool has changed its user', async () => {
  const put = (user: string | null) => room.put({ token: user ? `token-${user}\n` : '' })
  put('ada')
  room.put({ 'bin/gh': `#!/bin/sh\n[ -s ${room.disk}/token ] && cat ${room.disk}/token\n` })
  chmodSync(join(room.disk, 'bin/gh'), 0o755)
  vi.stubEnv('PATH', `${join(room.disk, 'bin')}${delimiter}${process.env.PATH}`)
  const { accounts } = room.services
  const ada = { ...github, accountId: '1' }
  const listed = () => summaryOf({ accounts: accounts.list(github) } as AuthStatus)

  expect(summaryOf(await readStatus(github))).toEqual(['ada valid current'])
  // A locked keyring names nobody for a while.
  put(null)
  await expect(accounts.gitVariables(ada)).rejects.toMatchObject({ fields: { code: 'AUTHENTICATION_REQUIRED' } })
  expect(await readStatus(github)).toMatchObject({ cli: { isUsed: true }, accounts: [{ status: 'invalid', current: true }] })
  put('ada')
  await vi.waitFor(() => expect(accounts.inUseAt('https://github.com')).toMatchObject(ada))

  await giveToken(gitlab(), 'token-ada')
  put('ben')
  await expect(accounts.gitVariables(ada)).rejects.toMatchObject({ fields: { code: 'ACCOUNT_SWITCHED', user: 'ben', former: 'ada' } })
  expect(listed()).toEqual(['ben valid current'])
  expect(await accounts.gitVariables({ ...github, accountId: '2' })).toHaveProperty('MORVALEN_SIGN_IN')

  // Whoever has an account of their own here takes over with that one.
  await giveToken(github, 'token-ada')
  await accounts.activate({ ...github, accountId: '2' })
  put('ada')
  expect(summaryOf(await readStatus(github))).toEqual(['ada valid current'])
})

test('a token in the environment goes to its own host only', async () => {
  // So does the real one, whichever host it is asked for.
  room.put({ 'bin/glab': '#!/bin/sh\necho $GITLAB_TOKEN\n' })
  chmodSync(join(room.disk, 'bin/glab'), 0o755)
  vi.stubEnv('PATH', `${join(room.disk, 'bin')}${delimiter}${process.env.PATH}`)
  vi.stubEnv('GITLAB_TOKEN', 'token-ada')
  const findUsers = async () =>
    [await readStatus(gitlabInstance), await readStatus(gitlab())].map(({ accounts }) => {
      return accounts.filter(({ status }) => status === 'valid').length
    })
  expect(await findUsers()).toEqual([1, 0])
  vi.stubEnv('GITLAB_HOST', host.address)
  expect(await findUsers()).toEqual([0, 1])
})

test.each([
  ['https://pictures.example/ada.png', 'https://pictures.example/ada.png'],
  ['http://pictures.example/ada.png', undefined],
  ['/api/fs/raw?path=x', undefined],
])('of the picture %s, %s is shown', async (picture, shown) => {
  host.picture = picture
  expect((await giveToken(github, 'token-ada')).body.accounts[0]?.user.avatarUrl).toBe(shown)
})

test('signing in with a code waits for the user, and a lost answer can be asked for again', async () => {
  const start = async () => (await room.call<DeviceSignIn>('POST', `${calls}/auth/start`, {}, github)).body
  const complete = async (flowId: string) =>
    (await room.call<DeviceResult>('POST', `${calls}/auth/complete`, {}, { ...github, flowId })).body

  const { flowId, userCode } = await start()
  const signIn = host.signIns.find((known) => known.userCode === userCode)!
  expect(await complete(flowId)).toEqual({ status: 'pending', interval: 1 })
  signIn.outcome = 'slow'
  expect(await complete(flowId)).toEqual({ status: 'pending', interval: 6 })
  signIn.outcome = 'approved'
  host.lifetime = 1
  expect(await complete(flowId)).toEqual({ status: 'connected' })
  expect(await complete(flowId)).toEqual({ status: 'connected' })
  // The account's token has all but ended: both of these need a new one, and there is only one to be had.
  const [first, second] = await Promise.all([readStatus(github), readStatus(github)])
  expect([...summaryOf(first), ...summaryOf(second)]).toEqual(['ada valid current', 'ada valid current'])
  // Nor is a new one lost where nothing can be written.
  const file = join(room.disk, 'data', 'host-accounts.json')
  rmSync(file)
  mkdirSync(join(file, 'in the way'), { recursive: true })
  for (const _time of [1, 2]) expect(summaryOf(await readStatus(github))).toEqual(['ada valid current'])
  rmSync(file, { recursive: true })

  for (const [outcome, reason] of [
    ['denied', 'denied'],
    ['expired', 'expired'],
  ] as const) {
    const other = await start()
    host.signIns.at(-1)!.outcome = outcome
    expect(await complete(other.flowId)).toEqual({ status: 'failed', reason })
  }
  expect(await complete('unknown')).toEqual({ status: 'failed', reason: 'expired' })
})

test('git signs in as the account a remote is bound to, at its host only', async () => {
  const machineSignIn = `[credential]\n  helper = "!echo username=other; echo password=others; cat >> ${room.disk}/heard; :"\n`
  room.put({ 'git.config': machineSignIn })
  room.git(room.disk, 'init', '--bare', 'served/quay.git')
  room.git(served, '--git-dir=quay.git', 'config', 'http.receivepack', 'true')
  room.git(room.project, 'init', '--initial-branch=main')
  room.git(room.project, 'commit', '--allow-empty', '--message=first')
  room.git(room.project, 'remote', 'add', 'origin', `${host.address}/git/quay.git`)
  await giveToken(gitlab(), 'token-ada')
  const account = { ...gitlab(), accountId: '1' }
  const checkout = await requireCheckout(room.project)
  const { accounts, bindings } = room.services
  const readBinding = async () => (await room.call<BindingRead>('GET', `${calls}/binding`, { directory: room.project })).body

  // Where nobody has chosen, the machine's own sign-in goes first.
  expect(await bindings.transportOf(checkout, 'origin')).toEqual({ transport: 'system' })
  room.put({ 'git.config': '' })
  expect(await bindings.transportOf(checkout, 'origin')).toEqual({ transport: 'https', credentialAccount: account })
  room.put({ 'git.config': machineSignIn })

  const {
    repository,
    revision,
    remotes: [origin],
  } = await readBinding()
  expect(origin).toMatchObject({ mode: 'system', readiness: 'ready', inherited: true })
  const expected = { expectedRepositoryId: repository.repositoryId, expectedRevision: revision }
  const bound = {
    choice: { transport: 'https', credentialAccount: account },
    fetch: origin!.fetch.fingerprint,
    push: origin!.push.fingerprint,
  } as const
  const bind = () => bindings.change(checkout, expected, (held) => ({ ...held, remotes: { origin: bound } }))
  expect(await bind()).toMatchObject({
    revision: revision + 1,
    state: 'bound',
    remotes: [{ mode: 'managed', credentialId: '1', readiness: 'ready' }],
  })
  await expect(bind()).rejects.toMatchObject({ fields: { code: 'BINDING_CHANGED' } })
  expect((await readStatus(gitlab())).accounts[0]?.repositories).toEqual([room.project])

  expect(await bindings.transportOf(checkout, 'origin')).toEqual(bound.choice)
  rmSync(join(room.disk, 'heard'))
  const partAt = (displayUrl: string) => bindings.transportOfPart(checkout, 'submodule', { displayUrl, fingerprint: displayUrl })
  expect(await partAt(`${host.address}/git/part.git`)).toEqual(bound.choice)
  expect(await partAt('https://elsewhere.example/part.git')).toEqual({ transport: 'system' })
  const variables = { ...neverAsks(), ...(await accounts.gitVariables(account)) }
  expect(JSON.stringify(variables)).not.toContain('token-')
  expect(await tryGit(room.project, ['push', 'origin', 'main'], { variables })).toMatchObject({ isFine: true })
  expect(room.git(served, '--git-dir=quay.git', 'rev-parse', 'main')).toBe(room.git(room.project, 'rev-parse', 'main'))
  // Neither asked nor told.
  expect(existsSync(join(room.disk, 'heard'))).toBe(false)
  expect(readFileSync(join(room.project, '.git/config'), 'utf8')).not.toContain('token-')
  // The machine's own sign-in would have answered.
  expect(await tryGit(room.project, ['ls-remote', 'origin'], { variables: neverAsks() })).toMatchObject({ isFine: false })
  expect(existsSync(join(room.disk, 'heard'))).toBe(true)
  // The same machine under another name is another host.
  const elsewhere = `${host.address.replace('127.0.0.1', 'localhost')}/git/quay.git`
  expect(await tryGit(room.project, ['ls-remote', elsewhere], { variables })).toMatchObject({ isFine: false })

  room.git(room.project, 'remote', 'set-url', 'origin', elsewhere)
  await expect(bindings.transportOf(checkout, 'origin')).rejects.toThrow(/leads elsewhere/)
  room.git(room.project, 'remote', 'set-url', 'origin', `${host.address}/git/quay.git`)
  await remove(gitlab(), '1')
  await expect(bindings.transportOf(checkout, 'origin')).rejects.toThrow(/removed/)
  expect(await readBinding()).toMatchObject({ state: 'needs-attention', remotes: [{ readiness: 'confirmation-required' }] })
  expect(readdirSync(join(room.disk, 'data/git-sign-ins'))).toEqual([])
  // The same user has the same id.
  await giveToken(gitlab(), 'token-ada')
  expect(await bindings.transportOf(checkout, 'origin')).toEqual(bound.choice)
})

test('a repository writes as the account of its identity, however git signs in, and keeps it under another path', async () => {
  room.git(room.project, 'init', '--initial-branch=main')
  room.git(room.project, 'commit', '--allow-empty', '--message=first')
  room.git(room.project, 'remote', 'add', 'origin', 'git@github.com:harbor/quay.git')
  for (const name of ['ada', 'ben']) await giveToken(github, `token-${name}`)
  const { bindings } = room.services
  const ada = { ...github, accountId: '1' }
  const describe = async (folder: string) => {
    const { hosted, remotes } = await bindings.read(await requireCheckout(folder))
    const signIns = new Map(remotes.map(({ name, credentialId }) => [name, credentialId ?? 'machine']))
    return hosted.map(({ remote, accountId, isBound }) => `${remote}: ${signIns.get(remote)}, ${accountId}${isBound ? ' bound' : ''}`)
  }
  expect(await describe(room.project)).toEqual(['origin: machine, 2'])

  const checkout = await requireCheckout(room.project)
  const { repository, revision, remotes } = await bindings.read(checkout)
  const [origin] = remotes
  const bound = {
    choice: { transport: 'ssh', sshCredentialId: 'key' },
    account: ada,
    fetch: origin!.fetch.fingerprint,
    push: origin!.push.fingerprint,
  } as const
  const expected = { expectedRepositoryId: repository.repositoryId, expectedRevision: revision }
  await bindings.change(checkout, expected, (held) => ({ ...held, remotes: { origin: bound } }))
  // One that came later goes with the others at its host.
  room.git(room.project, 'remote', 'add', 'fork', 'git@github.com:ada/quay.git')
  room.git(room.project, 'remote', 'add', 'elsewhere', 'git@gitlab.com:ada/quay.git')
  room.git(room.project, 'remote', 'add', 'web', 'https://github.com/ada/pier.git')
  const own = ['fork: key, 1 bound', 'origin: key, 1 bound', 'web: 1, 1 bound']
  expect((await describe(room.project)).sort()).toEqual(['elsewhere: machine, null', ...own])

  // In a terminal a fork takes the place of the first one, which gets another name.
  room.git(room.project, 'remote', 'rename', 'origin', 'upstream')
  room.git(room.project, 'remote', 'rename', 'fork', 'origin')
  expect(await describe(room.project)).toEqual(expect.arrayContaining(['origin: key, 1 bound', 'upstream: key, 1 bound']))
  expect(await bindings.transportOf(checkout, 'origin')).toEqual(bound.choice)
  // What is then chosen for the fork alone doesn't take the place of what went along.
  const { revision: before, remotes: renamed } = await bindings.read(checkout)
  const { fetch, push } = renamed.find(({ name }) => name === 'origin')!
  const ofFork = { ...bound, account: { ...github, accountId: '2' }, fetch: fetch.fingerprint, push: push.fingerprint }
  const choose = (expectedRevision: number, update: (chosen: StoredBinding['remotes']) => StoredBinding['remotes']) =>
    bindings.change(checkout, { ...expected, expectedRevision }, (held) => ({ ...held, remotes: update(held.remotes) }))
  const { revision: after } = await choose(before, (chosen) => ({ ...chosen, origin: ofFork }))
  expect(await describe(room.project)).toEqual(expect.arrayContaining(['origin: key, 2 bound', 'upstream: key, 1 bound']))
  room.git(room.project, 'remote', 'rename', 'origin', 'fork')
  room.git(room.project, 'remote', 'rename', 'upstream', 'origin')
  await choose(after, () => ({ origin: bound }))

  const moved = join(room.disk, 'moved')
  renameSync(room.project, moved)
  expect(await describe(moved)).toEqual(expect.arrayContaining(own))
  expect(await bindings.transportOf(await requireCheckout(moved), 'fork')).toEqual(bound.choice)
  room.git(moved, 'remote', 'set-url', 'origin', 'git@github.com:other/thing.git')
  const copy = join(room.disk, 'copy')
  cpSync(moved, copy, { recursive: true })
  expect(await describe(copy)).toContain('origin: machine, 2')

  host.refusedTokens.add('token-ada')
  await readStatus(github)
  // Nobody else takes its place.
  expect(await describe(moved)).toContain('origin: key, null bound')
})

test('a remote that came later goes out as the account in use where those at its host are bound to two', async () => {
  room.git(room.project, 'init')
  for (const name of ['fork', 'origin', 'later']) room.git(room.project, 'remote', 'add', name, `git@github.com:${name}/quay.git`)
  for (const name of ['ada', 'ben']) await giveToken(github, `token-${name}`)
  const { bindings } = room.services
  const checkout = await requireCheckout(room.project)
  const { repository, revision, remotes } = await bindings.read(checkout)
  const expected = { expectedRepositoryId: repository.repositoryId, expectedRevision: revision }
  const bind = (remote: string, accountId: string) => {
    const { fetch, push } = remotes.find(({ name }) => name === remote)!
    const choice = { transport: 'ssh', sshCredentialId: accountId } as const
    return { choice, account: { ...github, accountId }, fetch: fetch.fingerprint, push: push.fingerprint }
  }
  const bound = { fork: bind('fork', '1'), origin: bind('origin', '2') }
  const { hosted } = await bindings.change(checkout, expected, (held) => ({ ...held, remotes: bound }))
  const later = hosted.find(({ remote }) => remote === 'later')
  expect([later?.accountId, later?.isBound]).toEqual(['2', undefined])
  expect(await bindings.transportOf(checkout, 'later')).toEqual({ transport: 'system' })
})

test('an address that names its user is that one’s, whoever is in use at the host', async () => {
  room.git(room.project, 'init')
  room.git(room.project, 'remote', 'add', 'origin', 'https://ada@github.com/harbor/quay.git')
  // As those are made that a pull request is checked out from.
  room.git(room.project, 'remote', 'add', 'pr-cyd', 'https://github.com/cyd/quay.git')
  for (const name of ['ada', 'ben']) await giveToken(github, `token-${name}`)
  const { bindings } = room.services
  const checkout = await requireCheckout(room.project)
  const own = { accountId: '1', isBound: true }
  expect((await bindings.read(checkout)).hosted).toMatchObject([own, own])
  const credentialAccount = { ...github, accountId: '1' }
  const expectOwn = async () => {
    for (const remote of ['origin', 'pr-cyd'])
      expect(await bindings.transportOf(checkout, remote)).toEqual({ transport: 'https', credentialAccount })
    // Submodules and large files come from there, too.
    const endpoint = { displayUrl: 'https://github.com/harbor/quay.git/info/lfs', fingerprint: 'files' }
    expect(await bindings.transportOfPart(checkout, 'lfs', endpoint)).toEqual({ transport: 'https', credentialAccount })
  }
  await expectOwn()
  // Whom the machine knows is somebody else.
  room.put({ 'git.config': '[credential]\n  helper = "!echo username=ben; echo password=own; :"\n' })
  await expectOwn()

  // The fork that was added for it is not the one's who was chosen for the others.
  room.git(room.project, 'remote', 'set-url', 'origin', 'https://github.com/harbor/quay.git')
  room.git(room.project, 'remote', 'add', 'fork', 'https://ada@github.com/ada/quay.git')
  const { repository, revision, remotes } = await bindings.read(checkout)
  const { fetch, push } = remotes.find(({ name }) => name === 'origin')!
  const ben = { transport: 'https', credentialAccount: { ...github, accountId: '2' } } as const
  const bound = { origin: { choice: ben, fetch: fetch.fingerprint, push: push.fingerprint } }
  const expected = { expectedRepositoryId: repository.repositoryId, expectedRevision: revision }
  const { hosted } = await bindings.change(checkout, expected, (held) => ({ ...held, remotes: bound }))
  expect(hosted.map(({ remote, accountId }) => `${remote} ${accountId}`)).toEqual(['origin 2', 'fork 1', 'pr-cyd 2'])
  expect(await bindings.transportOf(checkout, 'fork')).toEqual({ transport: 'https', credentialAccount })
})
