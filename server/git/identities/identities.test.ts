/*
 * These tests run real git, ssh and ssh-keygen against a local ssh server that accepts one key and
 * records which ones it was offered. Most of them save an identity, choose it for the project
 * through the HTTP routes, and then look at a push, the local configuration or the stored
 * bindings. Room, server and keys are made anew before each test, and the helpers read them when
 * called, so they work only inside a test. Ssh is replaced by a script on the PATH, so that each
 * test decides what the user's own configuration says.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, copyFileSync, existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs'
import { delimiter, join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type {
  ChosenIdentity,
  FoundSshKey,
  GitIdentities,
  GitIdentity,
  HostKey,
  RepositoryIdentity,
  SshKeys,
} from '../../../src/contract/git-identities'
import type { GitRemote, NetworkOperation, Transfer } from '../../../src/contract/git-network'
import type { CheckoutParts } from '../../../src/contract/git-parts'
import type { TestRoom } from '../../files/test-room'
import { requireCheckout } from '../checkout'
import { credentialVariables } from '../network/remote-credentials'
import { neverAsks } from '../network/remotes'
import { tryGit } from '../run/run-git'
import { startSshServer } from '../ssh/test-ssh-server'
import { fillOnce, serveGitRoom } from '../test-repositories'

// One person with two keys, a project, and a server that lets in only one of them.

let room: TestRoom
let server: Awaited<ReturnType<typeof startSshServer>>
/**
 * The public lines, as in the .pub files. Their second field is what server.offered is compared
 * with.
 */
let keys: { work: string; home: string }

// The order counts: git needs its global configuration before fill commits, the keys can be read
// only once they exist, the server needs one of them to start, and the address of the remote needs
// the server's port.
beforeEach(async () => {
  room = await serveGitRoom()
  room.put({ 'git.config': '[user]\n  name = Machine\n  email = machine@example.org\n[init]\n  defaultBranch = main\n' })
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'git.config'))
  vi.stubEnv('HOME', room.disk)
  fill(room)
  keys = { work: readKey('work'), home: readKey('home') }
  // Ssh itself is told of the key that the server refuses. A push that gets through therefore took
  // its key from the identity.
  useSsh(`Host *\n  UserKnownHostsFile ${join(room.disk, 'known_hosts')}\n  IdentityFile ${keyFile('home')}\n`)
  server = await startSshServer([keys.work])
  room.git(room.project, 'remote', 'add', 'origin', `ssh://git@127.0.0.1:${server.port}${room.outside}/remote.git`)
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await Promise.all([room.close(), server.close()])
})

const fill = fillOnce(() => {
  mkdirSync(join(room.disk, '.ssh'), { mode: 0o700 })
  makeKey('work')
  makeKey('home')
  room.git(room.outside, 'init', '--bare', 'remote.git')
  room.git(room.project, 'init')
  // The push needs a commit on main, and the clones need one to check out. It holds no files.
  room.git(room.project, 'commit', '--allow-empty', '--message=First')
})

/**
 * Where the private key lies. Ssh-keygen puts the public one beside it, with .pub added.
 */
const keyFile = (name: string) => join(room.disk, '.ssh', name)
const readKey = (name: string) => readFileSync(`${keyFile(name)}.pub`, 'utf8').trim()

/**
 * The comment ends up in the label under which a key is found, such as "work (work@laptop)".
 * Without a passphrase nothing has to be typed when the key is used.
 */
function makeKey(name: string, passphrase = ''): void {
  execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', passphrase, '-C', `${name}@laptop`, '-f', keyFile(name)])
}

/**
 * Looked up once while the module loads, before useSsh puts a script of the same name first on the
 * PATH. Looked up later, it could find that script, which would then call itself without end.
 */
const realSsh = execFileSync('sh', ['-c', 'command -v ssh'], { encoding: 'utf8' }).trim()

/** Ssh looks for its files where the user of the system lives, whatever the environment says. */
function useSsh(configuration: string): void {
  // With -F, ssh reads neither the user's configuration nor the one of the system. A later call in
  // the same test replaces the file, and the script stays as it was.
  room.put({ 'ssh.config': configuration, 'bin/ssh': `#!/bin/sh\nexec ${realSsh} -F ${join(room.disk, 'ssh.config')} "$@"\n` })
  chmodSync(join(room.disk, 'bin/ssh'), 0o755)
  vi.stubEnv('PATH', `${join(room.disk, 'bin')}${delimiter}${process.env.PATH}`)
}

const here = () => ({ directory: room.project })
const discover = async () => (await room.call<{ found: FoundSshKey[] }>('POST', '/api/git/ssh-keys/discover')).body.found
/**
 * Both values go along, so that the server can refuse if another key lies in that file since it
 * was found.
 */
const importKey = ({ candidateId, fingerprint }: FoundSshKey) => {
  return room.call<SshKeys & { importedId: string }>('POST', '/api/git/ssh-keys/import', {}, { candidateId, fingerprint })
}

/**
 * Saving the same id again replaces the identity, which is how tests give it another key or
 * account. The check at the end makes a failed preparation show up here and not in a later step.
 */
async function saveIdentity(id: string, more: Partial<GitIdentity>): Promise<void> {
  const identity: GitIdentity = {
    id,
    name: id,
    userName: `Mira ${id}`,
    userEmail: `${id}@example.org`,
    transport: 'system',
    account: null,
    sshCredentialId: null,
    signCommits: false,
    signingKey: null,
    color: 'keyword',
    icon: 'branch',
    ...more,
  }
  expect(await room.call<GitIdentities>('PUT', `/api/git/identities/${id}`, {}, identity)).toMatchObject({ status: 200 })
}

/**
 * The key may differ from the name: ('home', 'work') gives the identity "home" the key that the
 * server accepts.
 */
async function saveKeyIdentity(name: 'work' | 'home', key = name): Promise<void> {
  const { body } = await importKey((await discover()).find(({ label }) => label.startsWith(key))!)
  await saveIdentity(name, { transport: 'ssh', sshCredentialId: body.importedId })
}

/**
 * Takes the first remote with the fingerprints it has right now, so the choice isn't refused as
 * outdated. Without remotes only the author changes. "global" stands for the machine's own author.
 */
async function choose(identityId: string) {
  const { body } = await room.call<{ remotes: GitRemote[] }>('GET', '/api/git/remotes', here())
  const [remote] = body.remotes
  const seen = remote && { name: remote.name, fetch: remote.fetch.fingerprint, push: remote.push.fingerprint }
  return room.call<ChosenIdentity>('PUT', '/api/git/identity', here(), { identityId, remote: seen ?? null })
}

/**
 * Git runs here directly and not through a route, but with the sign-in that the server has stored
 * for origin. A refused push is an answer with isFine false, not an exception.
 */
async function push() {
  const variables = { ...neverAsks(), ...(await credentialVariables(room.services, await requireCheckout(room.project), 'origin')) }
  return tryGit(room.project, ['push', 'origin', 'main'], { variables })
}

/**
 * Works like the user's click: it asks which key the host shows, then confirms exactly that
 * fingerprint. Before this, a push fails at the host key.
 */
async function trustServer(): Promise<HostKey> {
  const { body } = await room.call<HostKey>('GET', '/api/git/host-key', { ...here(), remote: 'origin' })
  expect(await room.call('POST', '/api/git/host-key', { ...here(), remote: 'origin' }, { fingerprint: body.fingerprint })).toMatchObject({
    status: 200,
  })
  return body
}

/**
 * Git fails for a name that isn't set, and that becomes null here. With --local, what the
 * machine's own configuration says doesn't show.
 */
const config = (name: string) => {
  try {
    return room.git(room.project, 'config', '--local', name).trim()
  } catch {
    return null
  }
}

test('a repository is reached with the key of its identity and no other, even when ssh knows one that would do', async () => {
  await saveKeyIdentity('work')
  await saveKeyIdentity('home')
  await choose('work')

  // Ssh checks the host before it signs in, so no key has been offered yet.
  const unknown = await push()
  expect([unknown.isFine, unknown.messages, server.offered]).toEqual([false, expect.stringContaining('Host key verification failed'), []])
  expect(await trustServer()).toMatchObject({ host: '127.0.0.1', kind: 'RSA', fingerprint: expect.stringMatching(/^SHA256:/) })
  expect(await push()).toMatchObject({ isFine: true })
  // A set, since one sign-in may offer the same key more than once. The field in the middle is the
  // key itself, without its kind and comment.
  expect(new Set(server.offered)).toEqual(new Set([keys.work.split(' ')[1]]))

  // Emptied, so that what follows sees only the keys of the second identity.
  server.offered.length = 0
  // Now the other way round: ssh's own configuration names the key that would get in, and the
  // identity has the one that doesn't. The push has to fail all the same.
  useSsh(`Host *\n  UserKnownHostsFile ${join(room.disk, 'known_hosts')}\n  IdentityFile ${keyFile('work')}\n`)
  await choose('home')
  expect(await push()).toMatchObject({ isFine: false, messages: expect.stringContaining('Permission denied (publickey)') })
  expect(new Set(server.offered)).toEqual(new Set([keys.home.split(' ')[1]]))

  // The identity gets another key, and the repository still has this identity.
  await saveKeyIdentity('home', 'work')
  expect(await push()).toMatchObject({ isFine: true })
})

// The server shows an RSA key, so one case is another key of the same kind, and the other is a key
// of a kind that it doesn't show.
test.each(['rsa', 'ed25519'])('a server that showed another %s key before is not trusted by a click', async (kind) => {
  const { fingerprint } = await trustServer()
  const known = readFileSync(join(room.disk, 'known_hosts'), 'utf8')
  execFileSync('ssh-keygen', ['-q', '-t', kind, '-N', '', '-f', keyFile('former')])
  // Keeps the host as ssh has written it and puts the other key behind it, as if that had been
  // trusted before.
  room.put({ known_hosts: `${known.split(' ')[0]} ${readFileSync(`${keyFile('former')}.pub`, 'utf8')}` })
  const place = { ...here(), remote: 'origin' }
  const refusal = { status: 409, body: { code: 'CHANGED_HOST' } }
  expect(await room.call('GET', '/api/git/host-key', place)).toMatchObject(refusal)
  // Even the right fingerprint doesn't help while another key is on record for this host.
  expect(await room.call('POST', '/api/git/host-key', place, { fingerprint })).toMatchObject(refusal)
})

test('the way to a host is taken from the user’s own configuration', async () => {
  await saveKeyIdentity('work')
  await trustServer()
  // Only this configuration knows the port and the real address of "studio". The host was trusted
  // under its real address before, and ssh looks it up by that, so the new name needs no
  // confirmation.
  useSsh(`Host studio\n  HostName 127.0.0.1\n  Port ${server.port}\nHost *\n  UserKnownHostsFile ${join(room.disk, 'known_hosts')}\n`)
  room.git(room.project, 'remote', 'set-url', 'origin', `git@studio:${room.outside}/remote.git`)
  // Chosen only now, since a binding keeps the fingerprints of the addresses, and these have just
  // changed.
  await choose('work')
  expect(await push()).toMatchObject({ isFine: true })
})

test('a repository is found at its host, whatever the user’s own configuration calls that for one of several accounts', async () => {
  // The first name is an alias that leads to the public host. The second is the public name
  // itself, and ssh is sent to a bare address for it. Neither may keep the remote from being
  // recognized.
  useSsh('Host github.com-work\n  HostName github.com\nHost code.example.org\n  HostName 10.0.0.5\n')
  room.git(room.project, 'remote', 'set-url', 'origin', 'git@github.com-work:harbor/quay.git')
  room.git(room.project, 'remote', 'add', 'own', 'git@code.example.org:harbor/quay.git')
  const { bindings, accounts } = room.services
  const checkout = await requireCheckout(room.project)
  const atGitHub = { provider: 'github', owner: 'harbor', repo: 'quay', remote: 'origin' }
  // The second remote isn't among them until there is an account at its host.
  expect((await bindings.read(checkout)).hosted).toMatchObject([atGitHub])
  // Whoever signs in later does so at the name that everybody uses.
  await accounts.add({ provider: 'gitlab', instance: 'https://code.example.org' }, { token: 'ada' }, { id: '1', username: 'ada' })
  expect((await bindings.read(checkout)).hosted).toMatchObject([atGitHub, { provider: 'gitlab', remote: 'own' }])
})

test('an ssh configuration that takes its time holds up a repository only once', async () => {
  // Ssh runs the command whenever it evaluates this configuration, even just to say what it would
  // do.
  useSsh('Match exec "sleep 5"\n  User ada\n')
  room.git(room.project, 'remote', 'set-url', 'origin', 'git@slow.example:harbor/quay.git')
  const checkout = await requireCheckout(room.project)
  const read = async () => {
    const start = performance.now()
    await room.services.bindings.read(checkout)
    return performance.now() - start
  }
  // The two reads are compared with each other and not with a fixed time, so the speed of the
  // machine matters less.
  const first = await read()
  // Git's own files have changed just now, so it is asked again.
  expect(await read()).toBeLessThan(first / 2)
})

test('submodules come with the key of the repository, until another one is chosen for them', async () => {
  const library = join(room.outside, 'library')
  room.git(room.outside, 'clone', room.project, 'library')
  room.git(room.outside, 'clone', '--bare', library, 'library.git')
  // The second one leads into another repository.
  const modules = ['library', '../outside/library'].map((path) => `[submodule "${path}"]\n  path = ${path}\n  url = ../library.git\n`)
  room.put({ 'project/.gitmodules': modules.join('') })
  // Enters the submodule into the index as a bare commit id, 160000 being git's mode for that.
  // Nothing is checked out, so it counts as missing below.
  room.git(room.project, 'update-index', '--add', '--cacheinfo', `160000,${room.git(library, 'rev-parse', 'HEAD').trim()},library`)
  await saveKeyIdentity('work')
  await saveKeyIdentity('home')
  // Without this the transfers would stop at the unknown host, and the refused key would never be
  // seen.
  await trustServer()
  await choose('work')
  const { body } = await room.call<CheckoutParts>('GET', '/api/git/parts', here())
  // Two modules are listed in the file, but only the one inside the project is offered.
  expect(body.parts).toEqual([expect.objectContaining({ kind: 'submodule', path: 'library', missing: 1 })])
  const part = { kind: 'submodule', fingerprint: body.parts[0]!.endpoint.fingerprint }

  // The server refuses this key, so the failure shows that the choice for the part goes before
  // that of the repository.
  await room.call('PUT', '/api/git/identity/part', here(), { identityId: 'home', ...part })
  expect(await getParts()).toMatchObject({
    state: 'failed',
    error: { code: 'AUTHENTICATION_REQUIRED', message: expect.stringContaining('library: ') },
  })
  // Without a choice of its own it follows the repository again.
  await room.call('PUT', '/api/git/identity/part', here(), { identityId: null, ...part })
  expect(await getParts()).toMatchObject({ state: 'succeeded' })
  expect(existsSync(join(room.project, 'library', '.git'))).toBe(true)
})

/**
 * A transfer is planned first and then executed by its id. When it fails, that is in the state and
 * error of the answer, so tests can compare both outcomes alike.
 */
async function getParts(): Promise<Transfer> {
  const { body } = await room.call<{ remotes: GitRemote[] }>('GET', '/api/git/remotes', here())
  const target = { operation: 'hydrate', from: { remote: 'origin', endpoint: body.remotes[0]!.fetch } }
  const planned = await room.call<Transfer>('POST', '/api/git/network-operations', here(), { target, transportMode: 'system' })
  return (await room.call<Transfer>('POST', `/api/git/network-operations/${planned.body.operationId}/execute`)).body
}

test('who clones as an identity keeps it in the new repository', async () => {
  room.git(room.outside, 'clone', '--bare', room.project, 'shared.git')
  await saveKeyIdentity('work')
  await trustServer()
  const remoteUrl = `ssh://git@127.0.0.1:${server.port}${room.outside}/shared.git`
  const destinationPath = join(room.outside, 'copy')
  // The identity goes along with the clone itself. Nothing calls choose afterwards, so the author
  // and the sign-in checked below must come from the clone.
  const target = { operation: 'clone', remoteUrl, destinationPath, transportMode: 'system', unverifiedConfirmed: true, identityId: 'work' }
  const planned = await room.call<NetworkOperation>('POST', '/api/git/network-operations', {}, target)
  const ended = await room.call<NetworkOperation>('POST', `/api/git/network-operations/${planned.body.operationId}/execute`)
  // Both steps are compared at once, so a failure while planning shows its own error and not just
  // a missing result.
  expect([planned.body.error, ended.body]).toMatchObject([undefined, { state: 'succeeded' }])
  expect(room.git(destinationPath, 'config', '--local', 'user.name').trim()).toBe('Mira work')
  expect(await room.services.bindings.transportOf(await requireCheckout(destinationPath), 'origin')).toMatchObject({ transport: 'ssh' })
  // Ssh's own configuration still names the other key, and that was not offered.
  expect(new Set(server.offered)).toEqual(new Set([keys.work.split(' ')[1]]))
})

test('an identity is the author until another one is chosen, and takes its signing along', async () => {
  // The signing key is a path, which makes the format ssh. No gpg is needed for the commit below.
  await saveIdentity('signs', { signCommits: true, signingKey: keyFile('work') })
  await saveIdentity('plain', {})
  expect((await choose('signs')).body).toMatchObject({ identity: { author: { userName: 'Mira signs' }, identityId: 'signs', isOwn: true } })
  room.git(room.project, '-c', 'user.name=Mira signs', 'commit', '--allow-empty', '--message=Signed')
  // The signature is part of the raw commit. Looking there spares the list of allowed signers that
  // git would want for verifying it.
  expect(room.git(room.project, 'cat-file', 'commit', 'HEAD')).toContain('BEGIN SSH SIGNATURE')

  expect((await choose('plain')).body).toMatchObject({ identity: { identityId: 'plain' } })
  // All that the former identity signed with has to be gone, or commits of the new one would carry
  // a foreign signature.
  expect(['user.name', 'commit.gpgsign', 'user.signingkey', 'gpg.format'].map(config)).toEqual(['Mira plain', null, null, null])

  expect((await choose('global')).body).toMatchObject({ identity: { author: { userName: 'Machine' }, identityId: 'global', isOwn: false } })
  // Only the address is set by hand. The author is then the machine's name with this address,
  // which is the repository's own but belongs to no identity.
  room.git(room.project, 'config', 'user.email', 'somebody@else.example')
  expect((await room.call<RepositoryIdentity>('GET', '/api/git/identity', here())).body).toMatchObject({ identityId: null, isOwn: true })
})

test('a repository writes as the account that its identity has today', async () => {
  room.git(room.project, 'remote', 'set-url', 'origin', 'git@github.com:team/harbor.git')
  // Nobody signs in to this account here, which is why accountId stays null to the end. Only
  // isBound tells that the identity names one.
  const account = { provider: 'github', instance: 'github.com', accountId: '7' } as const
  const readHosted = async () => (await room.services.bindings.read(await requireCheckout(room.project))).hosted
  await saveIdentity('plain', {})
  await choose('plain')
  expect(await readHosted()).toMatchObject([{ accountId: null }])
  expect((await readHosted())[0]).not.toHaveProperty('isBound')
  // Saved again but not chosen again: the binding refers to the identity by its id, and its
  // account is looked up on reading.
  await saveIdentity('plain', { account })
  expect(await readHosted()).toMatchObject([{ accountId: null, isBound: true }])
})

test('what does not fit, or is gone, is said before anything changes', async () => {
  const account = { provider: 'github', instance: 'github.com', accountId: '7' } as const
  await saveIdentity('account', { transport: 'account', account })
  // The remote still has an ssh address, which an account can't use. That is found before anyone
  // asks whether the account is valid.
  expect(await choose('account')).toMatchObject({ status: 409, body: { code: 'CREDENTIAL_MISMATCH' } })
  // Fetch and push worked before.
  room.git(room.project, 'remote', 'set-url', 'origin', 'https://github.com/team/harbor.git')
  // The address fits now, so the next check refuses: this account was never added.
  expect(await choose('account')).toMatchObject({ status: 409, body: { error: expect.stringContaining('can’t be used any more') } })
  expect([await choose('nobody'), config('user.name')]).toMatchObject([{ status: 404 }, null])
  // Fingerprints of a remote that has been changed since the user looked at it. The identity
  // itself would fit.
  const led = { name: 'origin', fetch: 'elsewhere', push: 'elsewhere' }
  await saveIdentity('plain', {})
  expect(await room.call('PUT', '/api/git/identity', here(), { identityId: 'plain', remote: led })).toMatchObject({ status: 409 })
  // The author is written only after the binding was accepted, so a refusal leaves no trace of it.
  expect(config('user.name')).toBeNull()
})

test('keys are found and copied by their fingerprints, and never leave the server', async () => {
  makeKey('locked', 'secret')
  makeKey('open')
  // Others on the machine could read this file, and ssh itself would refuse such a key.
  chmodSync(keyFile('open'), 0o644)
  const found = await discover()
  expect(found.map(({ label, problem }) => [label, problem])).toEqual([
    ['home (home@laptop)', undefined],
    ['locked', 'passphrase'],
    ['open', 'insecure-permissions'],
    ['work (work@laptop)', undefined],
  ])
  // The first one found is kept while its file is overwritten with another key. The fingerprint no
  // longer matches, so nothing is imported.
  const [home] = found
  copyFileSync(keyFile('work'), keyFile('home'))
  expect(await importKey(home!)).toMatchObject({ status: 409, body: { code: 'candidate-changed' } })

  const work = await importKey(found[3]!)
  // The same key a second time gives the same id and leaves the list as it was, so there are no
  // duplicates.
  const again = await importKey((await discover()).at(-1)!)
  expect([work.body.keys.length, again.body.importedId, again.body.keys]).toEqual([1, work.body.importedId, work.body.keys])
  // Compared as a whole, so a further field with a value, such as the key or its path, would fail
  // the test.
  expect(work.body.keys[0]).toEqual({
    id: work.body.importedId,
    label: 'work (work@laptop)',
    fingerprint: found[3]!.fingerprint,
    problem: null,
  })
  const folder = join(room.disk, 'data', 'ssh-keys')
  expect(readdirSync(folder)).toEqual([work.body.importedId])
  // A damaged copy must not make the whole list fail. Its entry stays and names the problem.
  writeFileSync(join(folder, work.body.importedId), 'damaged')
  expect((await room.call<SshKeys>('GET', '/api/git/ssh-keys')).body.keys[0]!.problem).toBe('unreadable')
})
