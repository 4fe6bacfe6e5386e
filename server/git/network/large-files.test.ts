/*
 * Runs real git and Git LFS in a test room against a local host service, and reads the working
 * files to tell contents from pointers. The tests begin with commitLargeFiles, which leaves the
 * checkout on main, the large files on a branch in the served repository, and the local store of
 * Git LFS removed. What appears in a folder afterwards therefore had to come through the
 * application's HTTP routes or from a later commit.
 */
import { execFileSync } from 'node:child_process'
import { createHash } from 'node:crypto'
import { existsSync, readFileSync, rmSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import type { CreatedWorktree } from '../../../src/contract/git'
import type { GitRemote, Transfer } from '../../../src/contract/git-network'
import type { CheckoutParts } from '../../../src/contract/git-parts'
import type { ChangedPictures } from '../../../src/contract/git-pictures'
import type { TestRoom } from '../../files/test-room'
import { startHostService } from '../../source-control/test-host-service'
import { serveGitRoom } from '../test-repositories'

/**
 * Git exits with an error when it has no lfs command, and execFileSync throws then. The tests are
 * skipped on such a machine instead of failing.
 */
const hasGitLfs = (() => {
  try {
    return execFileSync('git', ['lfs', 'version'], { stdio: 'pipe' }).length > 0
  } catch {
    return false
  }
})()

// Their host wants a sign-in that only the application has.
describe.runIf(hasGitLfs)('large files', () => {
  let room: TestRoom
  let host: Awaited<ReturnType<typeof startHostService>>

  const git = (...args: string[]) => room.git(room.project, ...args).trim()
  const here = () => ({ directory: room.project })
  // Only the body is answered, without the status, so a refused request shows up as a body that
  // doesn't match.
  const post = async <Answer>(path: string, body: object) => (await room.call<Answer>('POST', `/api/git/${path}`, here(), body)).body
  const readParts = async () => (await room.call<CheckoutParts>('GET', '/api/git/parts', here())).body
  const readPictures = async () => {
    const { body } = await room.call<ChangedPictures>('GET', '/api/git/pictures', { ...here(), path: 'lamp.png' })
    // A picture comes as a data URL, with the base64 text after the comma. A side that doesn't
    // exist stays null.
    const decode = (side: string | null) => side && atob(side.split(',')[1]!)
    return { before: decode(body.before), after: decode(body.after) }
  }
  const read = (folder: string) => ['lamp.png', 'quay.png', 'text.txt'].map((name) => readFileSync(join(folder, name), 'utf8'))
  const whole = ['bright', 'wide', 'plain']

  beforeEach(async () => {
    room = await serveGitRoom()
    host = await startHostService(join(room.disk, 'served'))
    Object.assign(room.services.environment, { hostServiceUrl: host.address })
    // Both variables have to point into the room before git is used below, or it would read the
    // global settings of whoever runs the tests.
    vi.stubEnv('HOME', room.disk)
    vi.stubEnv('GIT_CONFIG_GLOBAL', join(room.disk, 'git.config'))
    await room.services.accounts.add({ provider: 'gitlab', instance: host.address }, { token: 'token-ada' }, { id: '1', username: 'ada' })
    // With "required = true", added below, a filter that fails makes the git command fail too,
    // instead of letting the unfiltered text through.
    const filter = '[filter "lfs"]\n  process = git-lfs filter-process\n  clean = git-lfs clean -- %f\n  smudge = git-lfs smudge -- %f\n'
    room.put({ 'git.config': `[user]\n  name = Ada\n  email = ada@example.com\n${filter}  required = true\n` })
    room.git(room.disk, 'init', '--bare', '--initial-branch=main', 'served/quay.git')
    git('init', '--initial-branch=main')
    git('commit', '--allow-empty', '--message=First')
    git('remote', 'add', 'origin', `${host.address}/git/quay.git`)
  })
  afterEach(async () => {
    vi.unstubAllEnvs()
    await room.close()
    await host.close()
  })

  /** On a branch of their own, as somebody else would have pushed them. */
  function commitLargeFiles(more: Record<string, string> = {}): void {
    git('switch', '--create', 'large')
    const files = { '.gitattributes': '*.png filter=lfs -text\n', 'lamp.png': 'bright', 'quay.png': 'wide', 'text.txt': 'plain', ...more }
    room.put(Object.fromEntries(Object.entries(files).map(([name, text]) => [`project/${name}`, text])))
    git('add', '.')
    git('commit', '--message=Large')
    // Pushing to the folder needs no sign-in. A pre-push hook of Git LFS would try to upload the
    // large files, so hooks are skipped and the host is given the contents below.
    git('push', '--no-verify', join(room.disk, 'served/quay.git'), 'main', 'large')
    git('switch', 'main')
    // Git LFS would otherwise find the contents in its local store, and the tests would pass
    // without asking the host.
    rmSync(join(room.project, '.git/lfs'), { recursive: true })
    // Git LFS names an object by the SHA-256 of its content, so that is the key under which the
    // host has to find it.
    for (const text of ['bright', 'wide']) host.largeFiles.set(createHash('sha256').update(text).digest('hex'), text)
  }

  // Plans and then executes. The endpoint is read anew because a plan whose address differs from
  // the configured one is refused. In a pull, `more.branch` is the local branch and `branch` the
  // one on the remote: with "main" and "large", main takes in origin's large.
  async function runTransfer(operation: 'hydrate' | 'pull', more: object = {}, branch?: string): Promise<Transfer> {
    const [remote] = (await room.call<{ remotes: GitRemote[] }>('GET', '/api/git/remotes', here())).body.remotes
    const target = { operation, ...more, from: { remote: 'origin', endpoint: remote!.fetch, branch } }
    const { operationId } = await post<Transfer>('network-operations', { target, transportMode: 'system' })
    return post<Transfer>(`network-operations/${operationId}/execute`, {})
  }

  test('come with a new worktree, before its setup begins', async () => {
    commitLargeFiles()
    const { path } = await post<CreatedWorktree>('worktrees', {
      mode: 'existing',
      existingBranch: 'large',
      setupCommands: ['cp lamp.png seen'],
    })
    expect(read(path)).toEqual(whole)
    // The setup may still be running when the worktree is answered. Had it begun before the large
    // files were there, the copy would hold a pointer instead of "bright".
    await vi.waitFor(() => expect(readFileSync(join(path, 'seen'), 'utf8')).toBe('bright'))
  })

  test('come with a pull, and are shown as they were before a change', async () => {
    commitLargeFiles()
    expect(await runTransfer('pull', { branch: 'main' }, 'large')).toMatchObject({ state: 'succeeded' })
    expect(read(room.project)).toEqual(whole)
    room.put({ 'project/lamp.png': 'dim' })
    // The commit holds only a pointer for lamp.png, so "bright" shows that the earlier side was
    // looked up in the store of Git LFS.
    expect(await readPictures()).toEqual({ before: 'bright', after: 'dim' })
  })

  test('stay away from a pull where some were left out before', async () => {
    commitLargeFiles()
    // With --skip the filter leaves pointers in the folder, as if somebody had chosen to do
    // without the contents. Unsetting it afterwards brings the global filter back into force.
    git('config', 'filter.lfs.process', 'git-lfs filter-process --skip')
    git('switch', 'large')
    git('config', '--unset', 'filter.lfs.process')
    rmSync(join(room.project, 'lamp.png'))
    expect(await runTransfer('pull', { branch: 'large' }, 'large')).toMatchObject({ state: 'succeeded' })
    // Git prints a space before the D for a deletion that isn't staged, and the helper trims it
    // away.
    expect(git('status', '--porcelain')).toBe('D lamp.png')
    expect(readFileSync(join(room.project, 'quay.png'), 'utf8')).toContain('oid sha256:')
  })

  test('keep no other file of a branch away, and can be fetched afterwards', async () => {
    commitLargeFiles()
    expect(await post('checkout', { branch: 'large' })).toEqual({ success: true })
    expect(read(room.project)[2]).toBe('plain')
    // Cleaning a pointer gives the same pointer, so files whose content is missing don't count as
    // changed.
    expect(git('status', '--porcelain')).toBe('')
    expect(await readParts()).toMatchObject({ parts: [{ kind: 'lfs', missing: 2 }], bringsLarge: true })
    expect(await runTransfer('hydrate')).toMatchObject({ state: 'succeeded' })
    expect(read(room.project)).toEqual(whole)

    git('config', 'lfs.fetchexclude', '*.png')
    expect((await readParts()).bringsLarge).toBe(false)
  })

  test('are not missing while they are in conflict, and one side can be chosen at once', async () => {
    commitLargeFiles()
    await runTransfer('pull', { branch: 'main' }, 'large')
    // The commit stores the new content in the local store alone. The host never gets "dark" or
    // "dim", so choosing a side later has to work without it.
    const change = (text: string) => {
      room.put({ 'project/lamp.png': text })
      git('commit', '--all', `--message=${text}`)
    }
    git('switch', '--create', 'topic')
    change('dark')
    git('switch', 'main')
    change('dim')
    expect(await post('merge', { branch: 'topic' })).toMatchObject({ conflictFiles: ['lamp.png'] })
    expect((await readParts()).parts).toMatchObject([{ kind: 'lfs', missing: 0 }])
    expect((await readPictures()).after).toBe('dim')
    expect(await post('choose-side', { path: 'lamp.png', side: 'incoming' })).toEqual({ success: true })
    expect(read(room.project)[0]).toBe('dark')
  })

  test('of a merge are not said to be here before it is finished', async () => {
    commitLargeFiles()
    room.put({ 'project/text.txt': 'other' })
    git('add', '.')
    git('commit', '--message=Other')
    expect(await post('merge', { branch: 'large' })).toMatchObject({ conflictFiles: ['text.txt'] })
    // Git LFS looks in the last commit, which is still main's own and names no large files. The
    // pull itself finds nothing to do, yet two files are missing.
    expect(await runTransfer('hydrate')).toMatchObject({
      state: 'failed',
      error: { message: expect.stringContaining('finished') as string },
    })
    git('add', '.')
    await post('operation/continue', { operation: 'merge' })
    expect(await runTransfer('hydrate')).toMatchObject({ state: 'succeeded' })
    // The conflicted text was added as it stood, with both sides and the markers in it, so only a
    // part of it is compared.
    expect(read(room.project)).toEqual(['bright', 'wide', expect.stringContaining('other')])
  })

  test('take the sign-in to no other host that the repository names', async () => {
    // The same server under another name: a different host as far as sign-ins go, while its
    // requests still land in `host.seen`.
    const elsewhere = host.address.replace('127.0.0.1', 'localhost')
    commitLargeFiles({ '.lfsconfig': `[lfs]\n  url = ${elsewhere}/git/elsewhere/info/lfs\n` })
    const { path } = await post<CreatedWorktree>('worktrees', { mode: 'existing', existingBranch: 'large' })
    expect(existsSync(join(path, 'text.txt'))).toBe(true)
    const asked = host.seen.filter((call) => call.includes('/elsewhere/'))
    // The set folds repeated requests into one. It also fails when nothing was asked, so the other
    // host must really have been reached.
    expect(new Set(asked)).toEqual(new Set(['POST /git/elsewhere/info/lfs/objects/batch -']))
  })
})
