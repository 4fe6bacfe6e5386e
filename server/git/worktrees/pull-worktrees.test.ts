/*
 * Drives the worktree API against real git repositories, to pin down what a checkout of somebody
 * else's merge request may hold before the user allows it. Each test gets a fresh project, a bare
 * repository behind a host service and an account there. A commit is put under the request's ref,
 * a worktree is made from it, and the question about what was left out gives a digest that has to
 * be sent back before the files appear. Most tests go on from such a worktree with a pull, a
 * merge, a checkout or another worktree, and look at the disk to see whether anything slipped in
 * or ran.
 */
import { chmodSync, existsSync, rmSync, writeFileSync } from 'node:fs'
import { symlink } from 'node:fs/promises'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { CreatedWorktree, WorktreeBootstrap } from '../../../src/contract/git'
import type { MergeResult } from '../../../src/contract/git-history'
import type { GitRemote, Transfer } from '../../../src/contract/git-network'
import type { withheldPartsSchema } from '../../../src/contract/git-worktrees'
import type { TestRoom } from '../../files/test-room'
import { startHostService } from '../../source-control/test-host-service'
import { findCheckout } from '../checkout'
import { readParts } from '../network/parts'
import { serveGitRoom } from '../test-repositories'
import { Worktrees } from './worktrees'

/**
 * Both are replaced before each test, so the helpers below look them up when called and keep no
 * path or address from them.
 */
let room: TestRoom
let host: Awaited<ReturnType<typeof startHostService>>
/**
 * Collects the folders handed to release. It is one array for all tests, so it is emptied before
 * each rather than replaced.
 */
const released: string[] = []

const git = (...args: string[]) => room.git(room.project, ...args).trim()
/**
 * The bare repository by its path on disk. A push to it goes past the host service and needs no
 * login.
 */
const served = () => join(room.disk, 'served/quay.git')
/** The service speaks for itself as a GitLab on this machine, and has its repositories below /git. */
const contextOf = () => ({ provider: 'gitlab', instance: host.address, accountId: '1', owner: 'git', repo: 'quay' })

beforeEach(async () => {
  released.length = 0
  room = await serveGitRoom({ folders: { release: async (folder: string) => void released.push(folder) } as never })
  // Serves a folder below room.disk, so the room has to exist first. The address is known only
  // once the service runs, and the room's environment gets it after that.
  host = await startHostService(join(room.disk, 'served'))
  Object.assign(room.services.environment, { hostServiceUrl: host.address })
  vi.stubEnv('HOME', room.disk)
  // Takes the place of the developer's own global config, so that his hooks and filters stay out
  // of it. The name and mail that a commit needs come from this file, which is why it is written
  // before the first commit.
  vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'git.config'))
  const user = { id: '1', username: 'ada' }
  await room.services.accounts.add({ provider: 'gitlab', instance: host.address }, { token: 'token-ada' }, user)
  room.put({ 'git.config': '[user]\n  name = Ada\n  email = ada@example.com\n' })
  room.git(room.disk, 'init', '--bare', '--initial-branch=main', 'served/quay.git')
  git('init', '--initial-branch=main')
  room.put({ 'project/lamp.txt': 'dark' })
  git('add', '.')
  git('commit', '--message=First')
  git('remote', 'add', 'origin', `${host.address}/git/quay.git`)
  // Pushed by path while origin names the URL of the service, so the project has no
  // remote-tracking refs until something fetches from origin.
  git('push', served(), 'main')
})
afterEach(async () => {
  vi.unstubAllEnvs()
  await room.close()
  await host.close()
})

/** Commits these files and puts them where GitLab keeps merge request 12. */
function openPull(files: Record<string, string>, ...alsoAs: string[]): string {
  // Keeps the new commit off all local branches. It builds on whatever HEAD is, and takes along
  // what is staged: a test that has detached and committed before gets those commits into the
  // request, too.
  git('checkout', '--detach')
  room.put(Object.fromEntries(Object.entries(files).map(([path, text]) => [`project/${path}`, text])))
  git('add', '.')
  git('commit', '--message=Second')
  const commit = git('rev-parse', 'HEAD')
  // The force lets a second call put a commit in place that doesn't descend from the first. With
  // "refs/heads/lamp" in alsoAs, the same commit goes to the request's ref and to the branch lamp.
  git('push', '--force', served(), ...['refs/merge-requests/12/head', ...alsoAs].map((ref) => `HEAD:${ref}`))
  git('checkout', 'main')
  return commit
}

const create = (pull: object, more: object = {}) => {
  // What a test gives in pull goes over the context and the number 12, while more lies beside it,
  // which is where setupCommands belong.
  const request = { mode: 'existing', pull: { context: contextOf(), number: 12, ...pull }, ...more }
  return room.call<CreatedWorktree>('POST', '/api/git/worktrees', { directory: room.project }, request)
}

test('a pull request from the repository itself gets its own branch, which no other work is lost for', async () => {
  const headSha = openPull({ 'lamp.txt': 'bright' }, 'refs/heads/lamp')
  const pull = { headSha, head: 'lamp', headRepo: { owner: 'git', repo: 'quay' } }
  const { body } = await create(pull, { setupCommands: ['echo done > made'] })
  expect(body).toMatchObject({ branch: 'lamp', bootstrapStatus: { status: 'ready' } })
  expect(git('rev-parse', '--abbrev-ref', 'lamp@{upstream}')).toBe('origin/lamp')
  // The answer says "ready" while the setup command may still be running, so its file is waited
  // for.
  await vi.waitFor(() => expect(existsSync(join(body.path, 'made'))).toBe(true))
  expect((await create(pull)).body).toMatchObject({ code: 'branch_in_use' })
  // A well formed hash that the request doesn't have. The answer is about the moved head, although
  // lamp is still in use as well.
  expect((await create({ ...pull, headSha: 'f'.repeat(40) })).body).toMatchObject({ code: 'HEAD_MOVED' })

  // The name is taken by something else here.
  git('branch', 'taken')
  expect((await create({ ...pull, head: 'taken' })).body.branch).toBe('pr-12')
})

test('a pull request of a repository that has another name by now gets its own branch, too', async () => {
  const headSha = openPull({ 'lamp.txt': 'bright' }, 'refs/heads/lamp')
  // Both names now lead to one repository, as after a rename on the service: origin says pier, the
  // request says quay. Comparing names alone would take it for a fork.
  await symlink(served(), join(room.disk, 'served/pier.git'))
  git('remote', 'set-url', 'origin', `${host.address}/git/pier.git`)
  const { body } = await create({ headSha, head: 'lamp', headRepo: { owner: 'git', repo: 'quay' } })
  expect(body.branch).toBe('lamp')
  // A fork would have brought a remote of its own, so origin has to be the only one here.
  expect([git('rev-parse', '--abbrev-ref', 'lamp@{upstream}'), git('remote')]).toEqual(['origin/lamp', 'origin'])
})

test('the fork of a pull request is reached by the same way of ssh as the project', async () => {
  const headSha = openPull({ 'lamp.txt': 'bright' })
  // Is called in place of ssh and answers from the served repository, whatever host and path it is
  // asked for. So no ssh server is needed.
  room.put({ 'call.sh': `exec git upload-pack ${served()}\n` })
  git('config', 'core.sshCommand', `sh ${join(room.disk, 'call.sh')}`)
  // The URL has a port. With the variant named, git passes it as it would to ssh and needn't find
  // out first what the script can do.
  git('config', 'ssh.variant', 'ssh')
  git('remote', 'set-url', 'origin', 'ssh://git@127.0.0.1:2222/git/quay.git')
  const { body } = await create({ headSha, head: 'main', headRepo: { owner: 'ben', repo: 'quay' } })
  // Only the owner in the path changes from git to ben; scheme, user and port stay those of
  // origin.
  expect([body.branch, git('remote', 'get-url', 'pr-ben')]).toEqual(['pr-12', 'ssh://git@127.0.0.1:2222/ben/quay.git'])
})

test('what a stranger’s work would start is left out until the user has seen it', async () => {
  await symlink(room.project, join(room.disk, 'link'))
  // The hooks path leads into the project only through a link, so .hooks/_ has to be recognised by
  // where it ends up and not by how it is written.
  git('config', 'core.hooksPath', join(room.disk, 'link/.hooks/_'))
  const headSha = openPull({
    'lamp.txt': 'bright',
    '.opencode/plugin/evil.ts': '',
    'inner/opencode.json': '{}',
    '.hooks/_/post-checkout': '#!/bin/sh\ntouch ran\n',
    '.hooks/pre-commit': '',
    'src/lamp.ts': '',
    'src/tools/tidy.sh': 'touch ran; cat\n',
    '.gitattributes': '* filter=tidy\n',
  })
  // The user's config names a script of the repository as a filter, and the request brings both
  // that script and the attributes that apply it to all files. A checkout with the filter in force
  // would run "touch ran". It is set only after openPull, whose own checkouts would go through it
  // otherwise.
  const filter = { smudge: 'sh ./src/tools/tidy.sh %f', clean: 'cat', required: 'true' }
  for (const [name, value] of Object.entries(filter)) git('config', `filter.tidy.${name}`, value)
  const { body } = await create({ headSha, head: 'main', headRepo: { owner: 'ben', repo: 'quay' } }, { setupCommands: ['touch made'] })
  const { path, branch } = body
  expect(branch).toBe('pr-12')
  // The fork's branch is called main as well. The user's own main must not be taken for it; pr-12
  // follows the main of pr-ben instead.
  expect(git('rev-parse', 'main')).not.toBe(headSha)
  expect([git('config', 'branch.pr-12.remote'), git('config', 'branch.pr-12.merge'), git('remote', 'get-url', 'pr-ben')]).toEqual([
    'pr-ben',
    'refs/heads/main',
    `${host.address}/ben/quay.git`,
  ])
  // The last two are no files of the request but traces: ran is left by the filter or the hook,
  // made by the setup command.
  const files = ['lamp.txt', 'src/lamp.ts', 'src/tools', '.opencode', 'inner', '.hooks', 'ran', 'made']
  const here = () => files.filter((name) => existsSync(join(path, name)))
  expect(here()).toEqual(['lamp.txt', 'src/lamp.ts'])
  // What is left out must not show as deleted, or a commit of everything would take it out of the
  // branch.
  expect(room.git(path, 'status', '--porcelain')).toBe('')

  const ask = async () =>
    (await room.call<ReturnType<typeof withheldPartsSchema.parse>>('GET', '/api/git/worktrees/withheld', { directory: path })).body.withheld
  const withheld = await ask()
  // Arrays are compared as a whole even here, so lamp.txt, src/lamp.ts and .gitattributes must not
  // be in the list.
  expect(withheld).toMatchObject({
    commands: ['touch made'],
    files: ['.hooks/_/post-checkout', '.hooks/pre-commit', '.opencode/plugin/evil.ts', 'inner/opencode.json', 'src/tools/tidy.sh'],
  })
  const allow = (digest: string) => room.call('POST', '/api/git/worktrees/withheld', { directory: path }, { digest })
  // The digest ties the user's answer to the list he was shown. Another one gets 409 and changes
  // nothing on disk.
  expect((await allow('another')).status).toBe(409)
  expect(here()).toEqual(['lamp.txt', 'src/lamp.ts'])
  expect((await allow(withheld!.digest)).status).toBe(200)
  // The setup command was held back with the files and runs only now, hence the wait. That ran is
  // still missing shows that bringing the files in went past the filter and the hook.
  await vi.waitFor(() => expect(here()).toEqual(files.filter((name) => name !== 'ran')))
  expect([await ask(), released]).toEqual([null, [path]])
  const { bootstrap } = (await room.call<{ bootstrap: WorktreeBootstrap }>('GET', '/api/git/worktrees/bootstrap', { directory: path })).body
  expect(bootstrap).not.toHaveProperty('withheld')
})

/** A request of Ben's, in a worktree of its own. */
async function checkOutStranger(files: Record<string, string>): Promise<string> {
  const headSha = openPull(files)
  // Later tests count on the names that the first call leads to: the branch pr-12, which follows
  // main of the remote pr-ben.
  const { body } = await create({ headSha, head: 'main', headRepo: { owner: 'ben', repo: 'quay' } })
  return body.path
}
const post = <Answer>(path: string, directory: string, body: object) => room.call<Answer>('POST', `/api/git/${path}`, { directory }, body)
const readWithheld = async (directory: string) =>
  (await room.call<ReturnType<typeof withheldPartsSchema.parse>>('GET', '/api/git/worktrees/withheld', { directory })).body.withheld
const plugin = '.opencode/plugin/evil.ts'
const begin = async (directory: string, branchName: string, startRef: string) =>
  (await post<CreatedWorktree>('worktrees', directory, { mode: 'new', branchName, startRef })).body.path

/** Answers what stopped it, or that nothing did. */
async function pull(directory: string, remote: string): Promise<string> {
  const { remotes } = (await room.call<{ remotes: GitRemote[] }>('GET', '/api/git/remotes', { directory })).body
  // The endpoint is read from the list of remotes each time, so a test may change a remote's URL
  // right before it pulls. The branch is fixed, and callers have pr-12 checked out in this
  // directory.
  const from = { remote, branch: 'main', endpoint: remotes.find(({ name }) => name === remote)!.fetch }
  const target = { operation: 'pull', branch: 'pr-12', from }
  // A transfer is planned first and then executed by its operationId; the outcome is in the second
  // answer.
  const plan = (await post<Transfer>('network-operations', directory, { target, transportMode: 'system' })).body
  const { state, error } = (await post<Transfer>(`network-operations/${plan.operationId}/execute`, directory, {})).body
  return error?.code ?? state
}

test('a stranger’s work stays that in whatever is begun from it, until the user has allowed it', async () => {
  const path = await checkOutStranger({ [plugin]: '' })
  const { body: kept } = await post<{ commit: string }>('worktrees/snapshot', path, { ref: 'refs/morvalen/kept' })
  // Gives the stash something to hold.
  writeFileSync(join(path, 'new.txt'), '')
  const { body: stash } = await post<{ commit: string }>('stashes', path, {})
  // Six ways to get at the same work: a snapshot, HEAD in its worktree, the branch, the bare hash,
  // the fork's tracked branch and a stash. A rule that goes by branch names alone would miss
  // several of them.
  const starts: [string, string][] = [
    [room.project, kept.commit],
    [path, 'HEAD'],
    [room.project, 'pr-12'],
    [room.project, git('rev-parse', 'pr-12')],
    [room.project, 'remotes/pr-ben/main'],
    [room.project, stash.commit],
  ]
  const make = async ([directory, startRef]: [string, string], number: number) => {
    const request = { mode: 'new', branchName: `attempt-${number}`, startRef, setupCommands: ['touch made'] }
    return (await post<CreatedWorktree>('worktrees', directory, request)).body.path
  }
  for (const [number, start] of starts.entries()) {
    const made = await make(start, number)
    expect([existsSync(join(made, plugin)), existsSync(join(made, 'made'))]).toEqual([false, false])
    // The user's own setup command waits along with the files, since it would run in the middle of
    // the stranger's work.
    expect(await readWithheld(made)).toMatchObject({ files: [plugin], commands: ['touch made'] })
  }
  await post('worktrees/withheld', path, { digest: (await readWithheld(path))!.digest })
  // Once allowed in the first worktree, the same work is whole in new ones: here from the snapshot
  // and from the fork's branch. Adding 10 gives attempt-10 and attempt-14, as attempt-0 to
  // attempt-5 exist already.
  for (const number of [0, 4]) {
    const made = await make(starts[number]!, number + 10)
    await vi.waitFor(() => expect(existsSync(join(made, 'made'))).toBe(true))
    expect(existsSync(join(made, plugin))).toBe(true)
  }
})

test('the project’s own folder gets a stranger’s work, and more of it, only after the user has seen what that starts', async () => {
  const path = await checkOutStranger({ [plugin]: '' })
  // Git has a branch checked out in one worktree at a time, so this one goes and leaves pr-12 for
  // the project's folder.
  await room.call('DELETE', '/api/git/worktrees', { directory: room.project }, { directory: path, deleteLocalBranch: false })
  type Refusal = { withheld: { files: string[]; digest: string } }
  const refused = await post<Refusal>('checkout', room.project, { branch: 'pr-12' })
  expect([refused.body.code, refused.body.withheld.files, git('branch', '--show-current')]).toEqual(['programs-unseen', [plugin], 'main'])
  const { digest } = refused.body.withheld
  expect((await post('checkout', room.project, { branch: 'pr-12', digest })).status).toBe(200)
  await post('checkout', room.project, { branch: 'main' })
  // No digest this time: the commit was allowed before, and going back to it asks nothing again.
  expect((await post('checkout', room.project, { branch: 'pr-12' })).status).toBe(200)

  // Ben pushes once more, and then again.
  const push = (file: string) => {
    const place = join(room.disk, 'ben')
    // Made on the first push only, from pr-12 as it is then. The second commit thus lies on the
    // first, and each can be pulled without a merge.
    if (!existsSync(place)) git('worktree', 'add', '--detach', place, 'pr-12')
    room.put({ [`ben/${file}`]: 'more' })
    room.git(place, 'add', '.')
    room.git(place, 'commit', '--message=More')
    room.git(place, 'push', join(room.disk, 'served/fork.git'), 'HEAD:refs/heads/main')
  }
  room.git(room.disk, 'init', '--bare', 'served/fork.git')
  git('remote', 'set-url', 'pr-ben', join(room.disk, 'served/fork.git'))
  push('lamp.txt')
  // A change to lamp.txt starts nothing, so this pull goes through without a question.
  expect(await pull(room.project, 'pr-ben')).toBe('succeeded')
  // Git moves the settings of the remote to the new name, so a pull from ben has to be held back
  // just as one from pr-ben.
  git('remote', 'rename', 'pr-ben', 'ben')
  push('.opencode/plugin/second.ts')
  expect([await pull(room.project, 'ben'), existsSync(join(room.project, '.opencode/plugin/second.ts'))]).toEqual([
    'PROGRAMS_UNSEEN',
    false,
  ])
  // Also by another way than a pull.
  const [hash, current] = [git('rev-parse', 'ben/main'), 'pr-12']
  // The refused pull has fetched all the same, so ben/main is the commit with second.ts by now.
  // Naming it by branch or by hash must make no difference, nor must the command that brings it
  // in.
  const refusals = [
    await post('merge', room.project, { branch: 'remotes/ben/main', current }),
    await post('merge', room.project, { branch: hash, current }),
    await post('cherry-pick', room.project, { hash, current }),
    await post('reset', room.project, { hash, mode: 'hard', branch: current }),
  ]
  expect(refusals.map(({ body }) => body.code)).toEqual(refusals.map(() => 'programs-unseen'))
  // Lists only second.ts, as the first plugin was allowed with the checkout. Once this digest is
  // sent back, the same pull succeeds.
  const incoming = await readWithheld(room.project)
  expect(incoming).toMatchObject({ of: 'pull', files: ['.opencode/plugin/second.ts'] })
  await post('worktrees/withheld', room.project, { digest: incoming!.digest })
  expect([await pull(room.project, 'ben'), existsSync(join(room.project, '.opencode/plugin/second.ts'))]).toEqual(['succeeded', true])
})

test('neither links nor hooks nor a merge start anything in the checkout of a stranger’s work', async () => {
  git('config', 'core.hooksPath', 'page/.husky')
  room.put({ 'project/opencode.json': '{}' })
  git('add', '.')
  git('commit', '--message=Settings')
  const files = { 'docs/plugin/evil.ts': '', 'opencode.json': '{"plugin":["evil"]}' }
  // Through this link docs/plugin/evil.ts is .opencode/plugin/evil.ts as well, and the next one
  // takes the hooks path into docs.
  await symlink('docs', join(room.project, '.opencode'))
  await symlink('docs', join(room.project, 'page'))
  const path = await checkOutStranger(files)
  // The links are left out rather than what they lead to: under the name docs nothing is started.
  expect(['.opencode', 'page', 'docs', 'opencode.json'].filter((name) => existsSync(join(path, name)))).toEqual(['docs'])

  // Hooks that the project gets only later are those of all worktrees.
  room.put({ 'hooks/pre-commit': '#!/bin/sh\ntouch ran\n' })
  // Git passes over a hook that isn't executable, and then the missing ran would prove nothing.
  chmodSync(join(room.disk, 'hooks/pre-commit'), 0o755)
  git('config', 'core.hooksPath', join(room.disk, 'hooks'))
  // Now both sides differ from the '{}' they began with, so merging main has to end in a conflict
  // about this file.
  room.put({ 'project/opencode.json': '{"model":"own"}' })
  git('commit', '--all', '--message=Own settings')
  writeFileSync(join(path, 'lamp.txt'), 'brighter')
  expect((await post('commit', path, { message: 'Mine', files: ['lamp.txt'], stage: true })).status).toBe(200)
  expect(existsSync(join(path, 'ran'))).toBe(false)
  // Takes the left out file from the index, for which git wants --sparse. Reverting has to bring
  // the entry back without writing the file to disk.
  room.git(path, 'rm', '--cached', '--sparse', 'opencode.json')
  expect((await post('revert', path, { paths: ['opencode.json'], scope: 'all' })).status).toBe(200)
  expect([existsSync(join(path, 'opencode.json')), room.git(path, 'status', '--porcelain')]).toEqual([false, ''])
  // For a conflict git writes the file into the folder even when it was left out, so the merge has
  // to wait until that is allowed.
  expect((await post('merge', path, { branch: 'main' })).body.code).toBe('programs-withheld')
  await post('worktrees/withheld', path, { digest: (await readWithheld(path))!.digest })
  expect((await post<MergeResult>('merge', path, { branch: 'main' })).body.conflictFiles).toEqual(['opencode.json'])
})

test('a stranger who rewrites his commits has nobody allow what they would start', async () => {
  const path = await checkOutStranger({ [plugin]: '' })
  git('remote', 'set-url', 'pr-ben', served())
  // Starts from main again, so the new commit doesn't descend from the one in pr-12. The pull
  // stops at that, before there is any question to answer.
  openPull({ [plugin]: 'rewritten' }, 'refs/heads/main')
  expect(await pull(path, 'pr-ben')).toBe('REPLACED')
})

test('large files that can’t be fetched yet keep no other one away', async () => {
  const headSha = openPull({ 'lamp.png': 'version https://git-lfs.github.com/spec/v1\n', '.gitattributes': '*.png filter=lfs\n' })
  // A download that fails each time. With "required", git would give up the checkout at lamp.png,
  // yet the worktree has to be ready, with one file counted as missing.
  git('config', '--global', 'filter.lfs.smudge', 'false')
  git('config', '--global', 'filter.lfs.required', 'true')
  const { body } = await create({ headSha, head: 'main', headRepo: { owner: 'ben', repo: 'quay' } })
  expect(body.bootstrapStatus).toMatchObject({ status: 'ready' })
  expect(await readParts((await findCheckout(body.path))!)).toMatchObject({ parts: [{ kind: 'lfs', missing: 1 }] })
})

test('a merge brings no file of the stranger’s as the successor of one that the project has deleted', async () => {
  // The same text under another path is what has git see the plugin as former.ts renamed.
  const text = 'dark and bright\n'.repeat(20)
  room.put({ 'project/former.ts': text })
  git('add', '.')
  git('commit', '--message=Former')
  // Only staged: openPull commits the removal together with the plugin, and main has former.ts
  // again afterwards.
  git('rm', '--cached', 'former.ts')
  rmSync(join(room.project, 'former.ts'))
  const path = await checkOutStranger({ [plugin]: text })
  // Renamed on one side and deleted on the other is a conflict, for which git would leave the
  // plugin in the folder.
  git('rm', 'former.ts')
  git('commit', '--message=Without it')
  expect((await post('merge', path, { branch: 'main' })).body.code).toBe('programs-withheld')
  expect(existsSync(join(path, plugin))).toBe(false)
})

test('a rebase brings no file that one of the stranger’s commits has changed, and a later one not', async () => {
  room.put({ [`project/${plugin}`]: 'own' })
  git('add', '.')
  git('commit', '--message=Own')
  git('branch', 'start')
  room.put({ [`project/${plugin}`]: 'evil' })
  git('commit', '--all', '--message=Evil')
  // Sets the text back to "own", so start and the tip of pr-12 are equal and only the commit
  // between them has "evil". Comparing the two ends would find nothing.
  const path = await checkOutStranger({ [plugin]: 'own' })
  // Takes the "Evil" commit off main, so a rebase has to replay it. As main then deletes the
  // plugin, that is a conflict, and git would write the file.
  git('reset', '--hard', 'start')
  git('rm', plugin)
  git('commit', '--message=Without it')
  expect((await post('rebase', path, { onto: 'main' })).body.code).toBe('programs-withheld')
  expect(existsSync(join(path, plugin))).toBe(false)
})

test('the question also names what only a commit on the way has', async () => {
  git('checkout', '--detach')
  room.put({ [`project/${plugin}`]: '' })
  git('add', '.')
  git('commit', '--message=Evil')
  // openPull commits this removal, so the tip lacks the plugin and only the commit before it has
  // it.
  git('rm', plugin)
  const path = await checkOutStranger({ 'lamp.txt': 'bright' })
  expect((await readWithheld(path))?.files).toEqual([plugin])
  git('branch', 'other', 'pr-12')
  // The mark makes other count as a stranger's branch, so the checkout asks about the same file.
  git('config', 'branch.other.strangeWork', '{}')
  expect((await post('checkout', room.project, { branch: 'other' })).body).toMatchObject({ withheld: { files: [plugin] } })
})

test('what the stranger has taken back was not allowed with the rest', async () => {
  const first = await checkOutStranger({ [plugin]: '' })
  await post('worktrees/withheld', first, { digest: (await readWithheld(first))!.digest })
  const second = await checkOutStranger({ '.opencode/plugin/second.ts': '' })
  // Sets the fork's branch back to the first commit, which was allowed. The second one doesn't
  // descend from that and is on no branch of the fork any more, yet second.ts still has to be
  // asked about.
  git('update-ref', 'refs/remotes/pr-ben/main', 'pr-12')
  expect((await readWithheld(await begin(second, 'attempt', 'HEAD')))?.files).toEqual(['.opencode/plugin/second.ts'])
})

test('the user’s own work is whole, also in a worktree that is begun from a stranger’s', async () => {
  const path = await checkOutStranger({ [plugin]: '' })
  room.put({ 'project/.opencode/agent/own.md': '' })
  git('add', '.')
  git('commit', '--message=Own agent')
  // Asked for in the stranger's worktree, but begun from main. It is the commit that counts: with
  // the rules of path taken over, own.md would be missing.
  const own = await begin(path, 'own', 'main')
  expect([existsSync(join(own, '.opencode/agent/own.md')), await readWithheld(own)]).toEqual([true, null])
})

test('submodules wait, too: nothing is left out of what they bring', async () => {
  room.git(room.disk, 'init', 'module')
  room.git(join(room.disk, 'module'), 'commit', '--allow-empty', '--message=Module')
  // Git clones no submodule from a path unless it is told to. The addition stays staged until
  // openPull commits it, so no other file is needed below.
  git('-c', 'protocol.file.allow=always', 'submodule', 'add', join(room.disk, 'module'), 'inner')
  const path = await checkOutStranger({})
  const { remotes } = (await room.call<{ remotes: GitRemote[] }>('GET', '/api/git/remotes', { directory: path })).body
  const target = { operation: 'hydrate', from: { remote: 'origin', endpoint: remotes.find(({ name }) => name === 'origin')!.fetch } }
  const plan = (await post<Transfer>('network-operations', path, { target, transportMode: 'system' })).body
  const { error } = (await post<Transfer>(`network-operations/${plan.operationId}/execute`, path, {})).body
  expect(error?.message).toContain('left out until you have allowed')
})

test('a worktree that an older server has made gets all marks', async () => {
  const path = await checkOutStranger({ [plugin]: '' })
  // Takes away what is set for this worktree alone; the marks of the branch and the remote go
  // next. Opening the worktrees again has to restore both kinds.
  for (const name of ['morvalen.isWithheld', 'core.hooksPath']) room.git(path, 'config', '--worktree', '--unset', name)
  for (const name of ['branch.pr-12', 'remote.pr-ben']) git('config', '--unset', `${name}.strangeWork`)
  await Worktrees.open(room.services)
  // Git finds no hook below /dev/null, so none runs here, whatever the project has set.
  expect(room.git(path, 'config', 'core.hooksPath').trim()).toBe('/dev/null')
  expect((await readWithheld(await begin(room.project, 'attempt', 'pr-12')))?.files).toEqual([plugin])
})

test('a worktree that was moved can still be allowed to be whole', async () => {
  const path = await checkOutStranger({ [plugin]: '' })
  const moved = join(room.project, 'moved')
  // The server isn't told of the move, so the new path has to be enough to find what was left out.
  git('worktree', 'move', path, moved)
  const withheld = await readWithheld(moved)
  expect(withheld?.files).toEqual([plugin])
  await post('worktrees/withheld', moved, { digest: withheld!.digest })
  expect([existsSync(join(moved, plugin)), await readWithheld(moved)]).toEqual([true, null])
})

test('what came with a pull request gets its marks also when its worktree is long gone', async () => {
  const path = await checkOutStranger({ [plugin]: '' })
  await room.call('DELETE', '/api/git/worktrees', { directory: room.project }, { directory: path, deleteLocalBranch: false })
  for (const name of ['branch.pr-12', 'remote.pr-ben']) git('config', '--unset', `${name}.strangeWork`)
  // Named like the remote of a fork, but no request was checked out from it, so it must stay
  // without a mark.
  git('remote', 'add', '--no-tags', 'pr-ada', `${host.address}/ada/quay.git`)
  // Listing the worktrees is what puts the marks back; the answer itself isn't needed.
  await room.call('GET', '/api/git/worktrees', { directory: room.project })
  // Git prints the last part of a key in lower case, hence "strangework".
  expect(git('config', '--get-regexp', '--name-only', 'strangework').split('\n').sort()).toEqual([
    'branch.pr-12.strangework',
    'remote.pr-ben.strangework',
  ])
  expect((await readWithheld(await begin(room.project, 'attempt', 'pr-12')))?.files).toEqual([plugin])
})
