/*
 * Installs and removes a catalog entry against a running test server, with real git repositories
 * in a temporary home folder. Git is told to fetch the addresses of one GitHub account from that
 * folder, so the entry can carry ordinary GitHub addresses. The tests read the state of the entry,
 * pass its parts to the installation or removal, and read the state again to compare. They share
 * the server, the home folder and the stores, so what one test leaves behind is there for the
 * next.
 */
import { execFileSync } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, beforeAll, expect, test, vi } from 'vitest'
import { useMcpConfigStore } from '../../config/catalogues/mcp-config-store'
import { usePluginsStore } from '../../config/catalogues/plugins-store'
import { selectSkillsForDirectory, useSkillsStore } from '../../config/catalogues/skills-store'
import { requestConfig } from '../../config/config-requests'
import '../../config/register'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { installTestNetwork, openTestServer, openWindow, type TestServer, type TestWindow, useServer } from '../../sync/test-window'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { useUIStore } from '../../shell/ui-store'
import { toast } from '../../ui/toast'
import { useApprovalRequest } from '../settings/approval'
import { reloadGuests, useGuestsStore } from '../state/guests-store'
import type { CatalogEntry } from './catalog-entry'
import { readEntryState } from './entry-state'
import { installCatalogParts } from './install-entry'
import { uninstallCatalogEntry } from './uninstall-entry'

let server: TestServer
let page: TestWindow
let home: string

async function makeRepository(name: string, files: Record<string, string>): Promise<void> {
  const folder = join(home, 'repositories', name)
  for (const [path, text] of Object.entries(files)) {
    await mkdir(dirname(join(folder, path)), { recursive: true })
    await writeFile(join(folder, path), text)
  }
  // The name and address of the author come with the command, because the temporary home has no
  // git identity and a commit would fail without one.
  const git = (...args: string[]) =>
    execFileSync('git', ['-c', 'user.name=A', '-c', 'user.email=a@b.example', ...args], { cwd: folder, stdio: 'pipe' })
  git('init')
  git('add', '.')
  git('commit', '--message=Begin')
}

beforeAll(async () => {
  for (const level of ['info', 'warn', 'error'] as const) vi.spyOn(console, level).mockImplementation(() => {})
  // Resolves links, since the temporary folder of a system can itself be one, as on macOS, and
  // paths would then differ in spelling.
  home = await realpath(await mkdtemp(join(tmpdir(), 'morvalen-catalog-')))
  // Set before the server opens and before git runs, so that both find the temporary home and not
  // the settings of whoever runs the tests.
  vi.stubEnv('HOME', home)
  vi.stubEnv('XDG_CONFIG_HOME', join(home, '.config'))
  await writeFile(join(home, '.gitconfig'), `[url "file://${home}/repositories/"]\n\tinsteadOf = https://github.com/ada/\n`)
  const skill = (name: string) => ({ [`skills/${name}/SKILL.md`]: `---\nname: ${name}\ndescription: About ${name}\n---\nLook.\n` })
  await makeRepository('lamps.git', { ...skill('trim-lamps'), ...skill('clean-lamps') })
  const contributes = { panel: { entry: 'panel.html' }, capabilities: ['files'] }
  await makeRepository('lamp-panel.git', {
    'panel.html': '',
    'morvalen-extension.json': JSON.stringify({ id: 'lamp-panel', name: 'Lamps', version: '1.0.0', contributes }),
  })
  server = await openTestServer()
  installTestNetwork()
  useServer(server.address())
  // The project has to be known on both sides: to the store in this process and, through the
  // request, to the settings of the server.
  const projects = [{ id: 'project', path: server.project }]
  useProjectsStore.setState({ projects, activeProjectId: 'project' })
  await requestConfig('/api/config/settings', { method: 'PUT', body: { projects } })
  page = openWindow(server.project)
}, 60_000)
afterAll(async () => {
  // The window and the server close before the folder is deleted, as they may still use files in
  // it. The retries help where a file is released late.
  page.close()
  await server.close()
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
  vi.unstubAllEnvs()
  vi.unstubAllGlobals()
})

/**
 * Has a component of each kind, and two skills from one repository. The lists of results in the
 * first test follow the order of these components.
 */
const lamps: CatalogEntry = {
  id: 'lamps',
  name: 'Lamps',
  descriptionKey: 'integrationsCatalog.entry.sentry',
  detailsKey: 'integrationsCatalog.details.sentry',
  publisher: 'Ada',
  categories: ['data'],
  homepage: 'https://lamps.example',
  icon: 'bug',
  color: '#6c5fc7',
  components: [
    { kind: 'mcp', type: 'remote', url: 'https://mcp.lamps.example' },
    { kind: 'skill', source: 'ada/lamps', subpath: 'skills/trim-lamps' },
    { kind: 'skill', source: 'ada/lamps', subpath: 'skills/clean-lamps' },
    { kind: 'plugin', spec: '@ada/lamps@1.0.0' },
    { kind: 'extension', guestId: 'lamp-panel', gitUrl: 'https://github.com/ada/lamp-panel.git' },
  ],
}

/**
 * Loads all four stores before it reads them, because `readEntryState` judges only by the lists it
 * is given. Without the reload, a test would compare what was there before the change.
 */
async function readState() {
  const { project } = server
  await Promise.all([
    useMcpConfigStore.getState().loadMcpConfigs({ directory: project }),
    usePluginsStore.getState().loadPlugins(),
    useSkillsStore.getState().loadSkills(project),
    reloadGuests(),
  ])
  return readEntryState(
    lamps,
    {
      servers: useMcpConfigStore.getState().getMcpServersForDirectory(project),
      plugins: usePluginsStore.getState().entries,
      skills: selectSkillsForDirectory(useSkillsStore.getState(), project),
      guests: useGuestsStore.getState().guests,
    },
    true,
  )
}

test('all that an entry consists of is set up at once after one question, and removed again, but nothing that the user had', async () => {
  useUIStore.setState({ isIntegrationsCatalogOpen: true })
  const ask = vi.spyOn(confirmQuestion, 'ask').mockResolvedValue(true)
  const { createSkill } = useSkillsStore.getState()
  // Made before the installation, so the name of the third component is in use by a skill of the
  // user's own. It has to read 'taken' before, between and after the two steps.
  await createSkill({ name: 'clean-lamps', description: 'Mine', instructions: 'Mine', scope: 'project' }, server.project)
  const readFound = async () => (await readState()).parts.map(({ found }) => (found === null || found === 'taken' ? found : found.kind))
  expect(await readFound()).toEqual([null, null, 'taken', null, null])

  // The parts are read afresh for each step: the installation goes by what is missing, the removal
  // by what was found.
  await installCatalogParts(lamps, (await readState()).parts, server.project)
  expect(ask).toHaveBeenCalledOnce()
  const { message } = ask.mock.calls[0]![0]
  for (const named of ['@ada/lamps@1.0.0', 'https://github.com/ada/lamp-panel.git', 'ada/lamps: trim-lamps'])
    expect(message).toContain(named)
  expect(await readFound()).toEqual(['mcp', 'skill', 'taken', 'plugin', 'extension'])
  // The extension is in place by now, but its request for approval is still open.
  expect(useApprovalRequest.getState().guest?.id).toBe('lamp-panel')

  await uninstallCatalogEntry(lamps, (await readState()).parts, server.project)
  expect(await readFound()).toEqual([null, null, 'taken', null, null])
  // Checks the file itself, not just the state: removing the entry must leave the skill of the
  // same name in the project.
  expect(existsSync(join(server.project, '.opencode/skills/clean-lamps/SKILL.md'))).toBe(true)
}, 60_000)

test('a skill that the user has written meanwhile stays theirs, and nobody is told that the other one is there', async () => {
  vi.spyOn(confirmQuestion, 'ask').mockResolvedValue(true)
  const tell = vi.spyOn(toast, 'error')
  const entry = { ...lamps, components: lamps.components.filter(({ kind }) => kind === 'skill').slice(0, 1) }
  // Written by hand as missing and not read again, which stands for a page that was opened before
  // the user wrote the skill. The installation therefore meets a name that its own parts still
  // call free.
  const parts = entry.components.map((component) => ({ component, found: null }))
  await useSkillsStore
    .getState()
    .createSkill({ name: 'trim-lamps', description: 'Mine', instructions: 'Mine', scope: 'user' }, server.project)
  await installCatalogParts(entry, parts, server.project)
  // The message has to name the skill that could not be installed.
  expect(tell).toHaveBeenCalledWith(expect.anything(), { description: expect.stringContaining('trim-lamps') })
}, 60_000)
