import { execFileSync } from 'node:child_process'
import { chmodSync, existsSync, readdirSync, statSync, symlinkSync } from 'node:fs'
import { join } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { readSource } from './skill-repository'
import { openTestRoom, type TestRoom } from '../test-room'

let room: TestRoom
beforeEach(() => {
  room = openTestRoom()
  room.put('repository/skills/lint/SKILL.md', '---\nname: Lint\ndescription: Finds faults\n---\nRun it.')
  room.put('repository/skills/lint/scripts/run.sh', 'echo')
  room.put('repository/skills/broken/SKILL.md', '---\nname: [\n---\n')
  room.put('repository/.gitattributes', '*.md filter=hostile\n')
  chmodSync(join(room.disk, 'repository/skills/lint/scripts/run.sh'), 0o755)
  symlinkSync('/etc/hostname', join(room.disk, 'repository/skills/lint/link'))
  const author = ['-c', 'user.name=T', '-c', 'user.email=t@example.com']
  const git = (...args: string[]) => execFileSync('git', [...author, ...args], { cwd: join(room.disk, 'repository') })
  git('init', '--quiet')
  git('add', '--all')
  git('commit', '--quiet', '--message=Skills')
})
afterEach(() => room.close())

test('finds the skills of a repository and installs them, without its links', async () => {
  const source = join(room.disk, 'repository')
  room.settings.skillCatalogs = [{ id: 'custom:1', label: 'Ours', source, subpath: 'skills' }]
  const { sources } = (await room.call('GET', '/api/config/skills/catalog')).body as unknown as { sources: object[] }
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
  const folder = join(room.project, '.opencode/skills/lint')
  expect((await install()).body).toEqual({ ok: true, skipped: [] })
  expect(readdirSync(folder, { recursive: true }).sort()).toEqual(['SKILL.md', 'scripts', 'scripts/run.sh'])
  expect(statSync(join(folder, 'scripts/run.sh')).mode & 0o100).toBe(0o100)
  expect(await list()).toMatchObject([{}, { installed: { isInstalled: true, scope: 'project' } }])

  room.put('project/.opencode/skills/lint/mine.txt', 'x')
  const conflicts = [{ skillName: 'lint', scope: 'project', source: 'opencode' }]
  expect((await install()).body).toMatchObject({ ok: false, error: { kind: 'conflicts', conflicts } })
  expect((await install({ conflictPolicy: 'skipAll' })).body).toMatchObject({ ok: true, skipped: [{ skillName: 'lint' }] })
  expect(existsSync(join(folder, 'mine.txt'))).toBe(true)
  expect((await install({ conflictDecisions: { lint: 'overwrite' } })).body).toEqual({ ok: true, skipped: [] })
  expect(existsSync(join(folder, 'mine.txt'))).toBe(false)
  expect(readdirSync(join(room.project, '.opencode'))).toEqual(['skills'])
  expect((await install({ selections: [{ skillDir: 'skills/..' }], conflictDecisions: { '..': 'overwrite' } })).status).toBe(400)
})

test.each([
  ['ada/skills', 'https://github.com/ada/skills.git'],
  [' https://example.com/a/b.git ', 'https://example.com/a/b.git'],
  ['git@example.com:a/b.git', 'git@example.com:a/b.git'],
  ['ssh://git@example.com/a/b', 'ssh://git@example.com/a/b'],
  ['/srv/my skills', 'file:///srv/my%20skills'],
])('takes %j for a repository', (source, address) => expect(readSource(source)).toBe(address))

test.each([
  'ext::sh -c touch% /tmp/x', '--upload-pack=touch /tmp/x', '-o/x', 'ssh://-oProxyCommand=touch/x', 'git@-oProxyCommand=x:a/b', 'fd::17/x',
  'http://example.com/a', 'file:///etc', '../up', '',
])('does not hand %j to git', (source) => expect(() => readSource(source)).toThrow('not the address of a repository'))
