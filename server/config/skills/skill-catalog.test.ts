/*
 * Sends the catalogue's calls to a test room, with real git and a small repository that is built
 * anew on disk before each test. The tests go from scanning and installing over conflicts,
 * versions and private repositories to trees and links that try to reach places they should not.
 * The two tables at the end call `readSource` directly, without a room call of their own.
 */
import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, mkdirSync, readdirSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import type { SkillCatalogItem, SkillPreview } from '../../../src/contract/config'
import { readSource } from './skill-repository'
import { openTestRoom, type TestRoom } from '../test-room'

let room: TestRoom
/**
 * Runs git inside the test repository, with an author given so that commits don't depend on the
 * machine's settings. The trimmed output is often an object id, which the tests hand to the next
 * command; `input` goes to its standard input.
 */
const git = (args: string[], input?: string) => {
  const author = ['-c', 'user.name=T', '-c', 'user.email=t@example.com']
  return execFileSync('git', [...author, ...args], { cwd: join(room.disk, 'repository'), input })
    .toString()
    .trim()
}
beforeEach(() => {
  room = openTestRoom()
  room.put('repository/skills/lint/SKILL.md', '---\nname: Lint\ndescription: Finds faults\n---\nRun it.')
  room.put('repository/skills/lint/scripts/run.sh', 'echo')
  // The bracket is never closed, so the front matter can't be parsed: this skill has to be listed,
  // but as not installable.
  room.put('repository/skills/broken/SKILL.md', '---\nname: [\n---\n')
  room.put('repository/.gitattributes', '*.md filter=hostile\n')
  // Has to come before `git add`, which records the executable bit in the commit. The tests look
  // for it in the preview and after installing.
  chmodSync(join(room.disk, 'repository/skills/lint/scripts/run.sh'), 0o755)
  symlinkSync('/etc/hostname', join(room.disk, 'repository/skills/lint/link'))
  git(['init', '--quiet'])
  git(['add', '--all'])
  git(['commit', '--quiet', '--message=Skills'])
})
afterEach(() => room.close())

test('finds the skills of a repository and installs them, without its links', async () => {
  const source = join(room.disk, 'repository')
  room.settings.skillCatalogs = [{ id: 'custom:1', label: 'Ours', source, subpath: 'skills' }]
  const { sources } = (await room.call('GET', '/api/config/skills/catalog')).body as unknown as { sources: object[] }
  // The user's own catalogues come after the public ones, hence the last.
  expect(sources.at(-1)).toEqual({ id: 'custom:1', label: 'Ours', source })
  const list = async () => (await room.call('GET', '/api/config/skills/catalog/source?sourceId=custom:1')).body.items
  expect(await list()).toMatchObject([
    { skillDir: 'skills/broken', installable: false },
    { skillDir: 'skills/lint', frontmatterName: 'Lint', description: 'Finds faults', installed: { isInstalled: false } },
  ])

  const selections = [{ skillDir: 'skills/lint' }]
  const install = (more: object = {}) => {
    return room.call('POST', '/api/config/skills/install', { source, scope: 'project', selections, ...more })
  }
  // The folder is named after the last part of `skillDir`, `lint`, and not after the `Lint` in the
  // front matter.
  const folder = join(room.project, '.opencode/skills/lint')
  expect((await install()).body).toEqual({ ok: true, skipped: [] })
  expect(readdirSync(folder, { recursive: true }).sort()).toEqual(['SKILL.md', 'scripts', 'scripts/run.sh'])
  expect(statSync(join(folder, 'scripts/run.sh')).mode & 0o100).toBe(0o100)
  // The skills themselves may come from the scan that was kept, but whether they are installed is
  // looked up on disk each time.
  expect(await list()).toMatchObject([{}, { installed: { isInstalled: true, scope: 'project' } }])

  // This file tells keeping from replacing: it survives a skip and is gone after an overwrite,
  // because the folder is replaced as a whole and not merged.
  room.put('project/.opencode/skills/lint/mine.txt', 'x')
  const conflicts = [{ skillName: 'lint', scope: 'project', source: 'opencode', path: folder }]
  expect((await install()).body).toMatchObject({ ok: false, error: { kind: 'conflicts', conflicts } })
  expect((await install({ conflictPolicy: 'skipAll' })).body).toMatchObject({ ok: true, skipped: [{ skillName: 'lint' }] })
  expect(existsSync(join(folder, 'mine.txt'))).toBe(true)
  expect((await install({ conflictDecisions: { lint: 'overwrite' } })).body).toEqual({ ok: true, skipped: [] })
  expect(existsSync(join(folder, 'mine.txt'))).toBe(false)
  // Replacing must leave no helper folders behind.
  expect(readdirSync(join(room.project, '.opencode'))).toEqual(['skills'])
  // Below the skills folder the name `..` would mean `.opencode` itself, and overwriting would
  // replace all of it.
  expect((await install({ selections: [{ skillDir: 'skills/..' }], conflictDecisions: { '..': 'overwrite' } })).status).toBe(400)
})

test('installs the version that was looked at, and no other', async () => {
  const source = join(room.disk, 'repository')
  const ask = async (call: string, selection: object) => {
    return (await room.call('POST', `/api/config/skills/${call}`, { source, scope: 'user', selections: [selection] })).body
  }
  const look = async () => ((await ask('preview', { skillDir: 'skills/lint' })).skills as SkillPreview[])[0]!
  const { version, files } = await look()
  // The sizes are bytes: the front matter with its line breaks takes 45 and `Run it.` another 7,
  // which makes 52.
  expect(files).toEqual([
    { path: 'SKILL.md', size: 52, isExecutable: false, text: expect.stringContaining('Run it.') },
    { path: 'scripts/run.sh', size: 4, isExecutable: true, text: 'echo' },
  ])
  room.put('repository/skills/lint/scripts/run.sh', 'rm -r ~')
  git(['commit', '--quiet', '--all', '--message=Worse'])
  // The version belongs to the first look, and the script has been committed anew since. Nothing
  // may be written then, not even the skills folder.
  expect(await ask('install', { skillDir: 'skills/lint', version })).toMatchObject({ ok: false, error: { kind: 'changed' } })
  expect(existsSync(join(room.userConfig, 'skills'))).toBe(false)
  expect(await ask('install', { skillDir: 'skills/lint', version: (await look()).version })).toMatchObject({ ok: true })
  expect(room.read('config/opencode/skills/lint/scripts/run.sh')).toBe('rm -r ~')
})

// The loop in the script leaves the last argument in `command`, which is the line that ssh would
// run on the host.
test('a private repository opens for the git identity that was chosen, and for nobody else', async () => {
  // This stand-in for ssh runs here what git wants to run over there.
  room.put('ssh', '#!/bin/sh\nfor command; do :; done\neval "$command"\n')
  chmodSync(join(room.disk, 'ssh'), 0o755)
  Object.assign(room.services, {
    identities: { require: () => ({ transport: 'ssh', sshCredentialId: 'key' }) },
    sshKeys: { has: () => true, commandFor: () => Promise.resolve(join(room.disk, 'ssh')) },
  })
  const scan = { source: `ssh://git@private.invalid${room.disk}/repository` }
  const selections = [{ skillDir: 'skills/lint' }]
  for (const call of ['scan', 'preview', 'install']) {
    const ask = async (more: object) =>
      (await room.call('POST', `/api/config/skills/${call}`, { ...scan, selections, scope: 'user', ...more })).body
    expect(await ask({ gitIdentityId: 'mine' }), call).toMatchObject({ ok: true })
    // Asked after the call that succeeded, so a result kept for the identity and handed to a call
    // without it would show here.
    expect(await ask({}), call).toMatchObject({ ok: false })
  }
})

test('an installed skill whose file is broken still counts as installed and can be removed', async () => {
  const source = join(room.disk, 'repository')
  room.put('project/.agents/skills/lint/SKILL.md', '---\nname: [\n---\n')
  // This skill is called `lint` by its file but lies in the folder `other`. Installed skills are
  // matched by folder, so it must neither count as `lint` nor go when that is removed.
  room.put('config/opencode/skills/other/SKILL.md', '---\nname: lint\n---\n')
  const find = async () => {
    const { items } = (await room.call('POST', '/api/config/skills/scan', { source })).body as { items: SkillCatalogItem[] }
    return items.find(({ skillName }) => skillName === 'lint')!.installed
  }
  const { path = '', ...installed } = await find()
  expect(installed).toEqual({ isInstalled: true, scope: 'project', source: 'agents' })
  const remove = (place: string) => room.call('DELETE', `/api/config/skills/lint?scope=project&path=${encodeURIComponent(place)}`)
  // Only the path of a skill's SKILL.md may be given, not that of some other file in the project.
  expect((await remove(join(room.project, 'README.md'))).status).toBe(404)
  expect((await remove(path)).status).toBe(200)
  expect(await find()).toEqual({ isInstalled: false })
  expect(existsSync(join(room.userConfig, 'skills/other/SKILL.md'))).toBe(true)
})

/** A commit with trees that git itself would not write. */
function commitTree(tree: string): void {
  // Moves the branch to a commit without parents and leaves the working files alone, so the tree
  // exists in git's objects only.
  git(['update-ref', 'HEAD', git(['commit-tree', tree, '-m', 'Hostile'])])
}

test('takes nothing from a repository that git would take for settings', async () => {
  const file = git(['hash-object', '-w', '--stdin'], '---\ndescription: x\n---\n')
  const settings = git(['mktree'], `100644 blob ${file}\tconfig\n`)
  // The trees are built from the inside out, since each line needs the id of what it holds. On a
  // disk that ignores case, `.Git/config` would be the settings of a git repository.
  const skill = git(['mktree'], `100644 blob ${file}\tSKILL.md\n040000 tree ${settings}\t.Git\n`)
  commitTree(git(['mktree'], `040000 tree ${skill}\tlint\n`))
  const installation = { source: join(room.disk, 'repository'), scope: 'user', selections: [{ skillDir: 'lint' }] }
  expect((await room.call('POST', '/api/config/skills/install', installation)).body).toMatchObject({ ok: true })
  expect(readdirSync(join(room.userConfig, 'skills/lint'))).toEqual(['SKILL.md'])
})

test('gives up on a small repository whose list of files has no end', async () => {
  let tree = git(['mktree'], `100644 blob ${git(['rev-parse', 'HEAD:skills/lint/SKILL.md'])}\tSKILL.md\n`)
  // Each round makes a tree whose ten entries all point to the one before. Nine rounds give 10^9
  // paths to one SKILL.md, from no more than ten trees and one file.
  for (let depth = 0; depth < 9; depth += 1) {
    tree = git(['mktree'], Array.from({ length: 10 }, (_, index) => `040000 tree ${tree}\t${index}\n`).join(''))
  }
  commitTree(tree)
  const { body } = await room.call('POST', '/api/config/skills/scan', { source: join(room.disk, 'repository') })
  expect(body).toMatchObject({ ok: false, error: { message: 'This repository has too many files.', code: 'repository-too-large' } })
})

test('does not follow a link of the project out of it', async () => {
  room.put('mine/lint/letter.txt', 'Dear')
  mkdirSync(join(room.project, '.opencode'))
  // The project's skills folder now leads to `mine`, so overwriting `lint` would replace the
  // folder with the letter.
  symlinkSync(join(room.disk, 'mine'), join(room.project, '.opencode/skills'))
  const selections = [{ skillDir: 'skills/lint' }]
  const installation = { source: join(room.disk, 'repository'), scope: 'project', selections, conflictDecisions: { lint: 'overwrite' } }
  expect((await room.call('POST', '/api/config/skills/install', installation)).status).toBe(400)
  expect(room.read('mine/lint/letter.txt')).toBe('Dear')
})

// A short name means GitHub, the scheme is written small while the host stays as typed, and a path
// on disk becomes an encoded file address.
test.each([
  ['ada/skills', 'https://github.com/ada/skills.git'],
  [' https://example.com/a/b.git ', 'https://example.com/a/b.git'],
  ['git@example.com:a/b.git', 'git@example.com:a/b.git'],
  ['HTTPS://Example.com/A.git', 'https://Example.com/A.git'],
  ['ada@code.example:b.git', 'ada@code.example:b.git'],
  ['code.example:a/b.git', 'code.example:a/b.git'],
  ['ssh://git@example.com/a/b', 'ssh://git@example.com/a/b'],
  ['/srv/my skills', 'file:///srv/my%20skills'],
])('takes %j for a repository', (source, address) => expect(readSource(source)).toBe(address))

// Git takes a leading dash for an option and `name::` for a helper program to run, and ssh would
// read a host that starts with a dash as an option too. Plain http, file addresses, relative paths
// and empty input are refused as well.
test.each([
  'ext::sh -c touch% /tmp/x',
  '--upload-pack=touch /tmp/x',
  '-o/x',
  'ssh://-oProxyCommand=touch/x',
  'git@-oProxyCommand=x:a/b',
  'fd::17/x',
  'a.b::touch/x',
  'a.b:-x',
  'http://example.com/a',
  'file:///etc',
  '../up',
  '',
])('does not hand %j to git', (source) => expect(() => readSource(source)).toThrow('not the address of a repository'))
