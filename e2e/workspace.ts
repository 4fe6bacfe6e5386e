import { expect, type Page } from '@playwright/test'
import { exec, execFile } from 'node:child_process'
import { mkdir, realpath, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { promisify } from 'node:util'
import { projectIdForPath } from '../src/contract/projects'
import { connectAgent, type Agent } from './prompt'
import { startServer, type RunningServer, type ServerProgram } from './server'
import { test as base } from './worker'

export { expect } from '@playwright/test'

export type Workspace = RunningServer & {
  /** The folder of the one project, "harbor": a git repository with one commit on "main". */
  project: string
  agent: Agent
  /** Changes keys of the server's settings record. */
  saveSettings(settings: Record<string, unknown>): Promise<void>
}

type Fixtures = {
  workspace: Workspace
  /** Errors in the console fail the test. One that it provokes on purpose is named here. */
  expectedErrors: RegExp[]
}

/** Playwright's own `test` with a server for this test alone, which has one project. Pages open below its address. */
export const test = base.extend<Fixtures>({
  baseURL: ({ workspace }, provide) => provide(workspace.address),
  workspace: async ({ serverHost }, provide) => {
    const workspace = await startWorkspace({}, serverHost)
    await provide(workspace)
    await workspace.stop()
  },
  context: async ({ context }, provide) => {
    await context.addInitScript(holdBackFetching)
    await context.addInitScript(spellOutErrors)
    await provide(context)
  },
  expectedErrors: [
    async ({ context, browserName }, provide) => {
      // When a busy server answers late, windows ask for the public list of models, which a test may not reach.
      const expected = [
        /https:\/\/models\.dev/,
        // The browser's own words when a test takes the network away, or its server, just as the window fetches its service worker.
        /An unknown error occurred when fetching the script/,
        // A page that is left logs so the requests that it leaves behind. Of one that really fails the browser itself tells, too.
        /TypeError: Failed to fetch/,
      ]
      // It says so of every page that is left while a socket is opening or an answer is on its way.
      if (browserName === 'firefox')
        expected.push(
          /Firefox can’t establish a connection|interrupted while the page was loading|The server does not answer/,
          /NetworkError|error loading dynamically imported module|The operation was aborted/,
          // A font, with the number for what was given up.
          /download failed .* status=2152398850/,
        )
      const errors: string[] = []
      context.on('console', (message) => message.type() === 'error' && errors.push(`${message.text()} ${message.location().url}`))
      // Before its first address a page has no storage, and Firefox runs there what tests write into it.
      context.on('weberror', (error) => error.page()?.url() !== 'about:blank' && errors.push(error.error().message))
      await provide(expected)
      expect(
        errors.filter((error) => !expected.some((pattern) => pattern.test(error))),
        'errors in the console',
      ).toEqual([])
    },
    { auto: true },
  ],
})

/**
 * In their idle time windows load what the user may open next. A test opens one or two of these things, and gets them all the
 * same; the tests of the start have it. No other task is given so much time.
 */
function holdBackFetching(): void {
  const request = window.requestIdleCallback.bind(window)
  window.requestIdleCallback = (task, options) => ((options?.timeout ?? 0) < 10_000 ? request(task, options) : 0)
}

/** Of an error that is logged, Firefox tells a test only that it is one. */
function spellOutErrors(): void {
  if (!navigator.userAgent.includes('Firefox/')) return
  const log = console.error.bind(console)
  console.error = (...values: unknown[]) => log(...values.map((value) => (value instanceof Error ? `${value}` : value)))
}

export async function startWorkspace(variables?: Record<string, string>, program?: ServerProgram): Promise<Workspace> {
  const server = await startServer(variables, program)
  const { address, home } = server
  const project = await createRepository(join(home, 'harbor'))
  const saveSettings = async (settings: Record<string, unknown>) => {
    const request = { method: 'PUT', headers: { 'content-type': 'application/json' }, body: JSON.stringify(settings) }
    const answer = await fetch(`${address}/api/config/settings`, request)
    if (!answer.ok) throw new Error(`The settings could not be saved: ${await answer.text()}`)
  }
  const id = projectIdForPath(project)
  await saveSettings({ projects: [{ id, path: project }], activeProjectId: id })
  return { ...server, project, agent: connectAgent(address, project), saveSettings }
}

/** OpenCode as it is before a provider is connected. To be called before a window opens. */
export async function removeModels({ home }: Workspace): Promise<void> {
  const folder = join(home, '.config/opencode')
  await mkdir(folder, { recursive: true })
  const policies = [{ action: 'provider.use', resource: 'demonstration', effect: 'deny' }]
  await writeFile(join(folder, 'opencode.json'), JSON.stringify({ experimental: { policies } }))
}

/** Beside the one that each test begins with. Answers its path. */
export async function addProject({ home, project, saveSettings }: Workspace, name: string): Promise<string> {
  const path = await createRepository(join(home, name))
  await saveSettings({ projects: [project, path].map((each) => ({ id: projectIdForPath(each), path: each })) })
  return path
}

/** A session called Lamp in a project of its own, to turn to for a while. */
export async function addOtherWork(workspace: Workspace): Promise<void> {
  const directory = await addProject(workspace, 'lighthouse')
  await workspace.agent.createSession({ title: 'Lamp', directory })
}

/** A git repository with one commit. Answers its path with links resolved, as the server will name it. */
export async function createRepository(path: string): Promise<string> {
  await mkdir(path, { recursive: true })
  await writeFile(join(path, 'README.md'), '# Harbor\n')
  // At once, for every process that a worker starts is a copy of that big one first.
  const commands = ['init --initial-branch=main', 'add .', 'commit --message=Begin']
  await promisify(exec)(commands.map((command) => `git ${gitSettings.join(' ')} ${command}`).join(' && '), { cwd: path })
  return realpath(path)
}

const gitSettings = ['user.name=Tester', 'user.email=tester@example.com', 'commit.gpgsign=false', 'maintenance.auto=false'].flatMap(
  (setting) => ['-c', setting],
)

export async function git(directory: string, ...args: string[]): Promise<string> {
  return (await promisify(execFile)('git', [...gitSettings, ...args], { cwd: directory })).stdout.trim()
}

/** Opens the application, at a session when one is named, and waits until it can be worked with. */
export async function openWindow(page: Page, sessionId?: string): Promise<void> {
  await page.goto(sessionId ? `/?session=${sessionId}` : '/')
  await page.waitForFunction(() => Reflect.get(window, '__morvalenAppReady') === true)
}
