/*
 * Checks where the variables of the user and of projects end up: in agent sessions, terminals,
 * set-up commands and the answers of the routes. Real git repositories and a real disk are used,
 * while the agent and the terminals are fakes that record what they are handed. The fake agent
 * also keeps the listeners of the room, so that a test can play its events and its loss. State
 * shared by the tests is set up anew before each one.
 */
import { readFileSync, statSync } from 'node:fs'
import { join, relative } from 'node:path'
import { afterEach, beforeEach, expect, test } from 'vitest'
import { projectIdForPath } from '../../src/contract/projects'
import { userVariablesRoom } from '../config/environment-variables'
import { serveTestRoom, type TestRoom } from '../files/test-room'
import { gitRoom } from '../git/routes'
import { bringWithheld, withholdParts } from '../git/worktrees/withheld-parts'
import type { OpenCodeEvent, OpenCodeLink } from '../opencode/link/open-code-link'
import { terminalRoom } from '../terminal/routes'
import { projectVariablesRoom, variablesForFolders } from './project-variables'

let room: TestRoom
/**
 * Each call to the agent other than a GET, as method, path and body.
 */
let sent: unknown[]
let loseAgent: () => void
let tell: (event: object) => void
/**
 * Relative to the project. It is read at each request, so a new value moves every session at once.
 */
let sessionFolder: string
/** The variables of each terminal. */
let terminals: object[]

beforeEach(async () => {
  sent = []
  terminals = []
  sessionFolder = 'src'
  const openCode: Partial<OpenCodeLink> = {
    async request(path, { method = 'GET', body } = {}) {
      if (method !== 'GET') sent.push([method, path, JSON.parse(String(body))])
      if (method === 'PUT') return new Response(null, { status: 204 })
      const session = { location: { directory: join(room.project, sessionFolder) }, projectID: 'p' }
      // Every session gets the same answer, whatever its id. Only the folder matters here.
      return Response.json(path === '/api/project' ? [{ id: 'p', canonical: room.project }] : { data: session })
    },
    onEvent: (listener) => {
      tell = (event) => listener(event as OpenCodeEvent)
      return () => {}
    },
    onGap: (listener) => {
      loseAgent = () => listener(null)
      return () => {}
    },
  }
  const notices = { publish: () => {} }
  // push returns the new length, which serves as the count.
  const create = async (_request: object, variables: object) => ({ info: { count: terminals.push(variables) } })
  room = await serveTestRoom([userVariablesRoom, projectVariablesRoom, gitRoom, terminalRoom], {
    notices,
    openCode: openCode as OpenCodeLink,
    terminals: { create, closeBelow: async () => {} } as never,
  })
})
afterEach(() => room.close())

const ownPath = () => `/api/projects/${projectIdForPath(room.project)}/environment`
const change = (path: string, variables: object) => room.call('PATCH', path, {}, { variables })

test('values are kept for the user alone, and never told', async () => {
  for (const path of ['/api/config/environment', ownPath()]) {
    // An empty string is a value and keeps its name in the list; null takes the variable away.
    await change(path, { TOKEN: 'hush\nhush', EMPTY: '', GONE: 'x' })
    expect((await change(path, { GONE: null })).body).toMatchObject({ names: ['EMPTY', 'TOKEN'] })
    expect((await room.call('GET', path)).body).toMatchObject({ names: ['EMPTY', 'TOKEN'] })
    // A name that starts with a digit, a name with an equals sign, a value with a NUL, and one of
    // 40,000 characters. The refusal must not repeat the value, as answers may be shown or logged.
    for (const wrong of [{ '1A': 'hush' }, { 'A=B': 'hush' }, { TOKEN: 'hush\0' }, { TOKEN: 'hush'.repeat(10_000) }]) {
      const { status, body } = await change(path, wrong)
      expect([status, JSON.stringify(body)]).toEqual([400, expect.not.stringContaining('hush')])
    }
  }
  const file = join(room.disk, 'data/environment-variables.json')
  // Mode 0o600 lets only the owner read the file, which holds the values in plain text.
  expect([statSync(file).mode & 0o777, JSON.parse(readFileSync(file, 'utf8')).user.TOKEN]).toEqual([0o600, 'hush\nhush'])
})

test('the sessions of a project work with its variables, also after the agent has started anew', async () => {
  const prompt = () => room.post('/api/session/ses_1/prompt', {})
  await prompt()
  // While no project has variables, the room does not even ask for the session, and remembers
  // nothing about it. That is why the prompts after the change still equip it.
  expect(sent).toEqual([])
  await change(ownPath(), { TOKEN: 'hush' })
  const equipment = ['PUT', '/api/session/ses_1/environment', { variables: { TOKEN: 'hush' } }]
  // Two prompts at once share one pending promise, so the agent is told once.
  await Promise.all([prompt(), prompt()])
  expect(sent).toEqual([equipment])
  // The gap empties the room's memory of equipped sessions, so the next prompt sends the same
  // variables again.
  loseAgent()
  await prompt()
  expect(sent).toEqual([equipment, equipment])
})

test('a worktree has the variables of its project, a folder that only claims to be one has not', async () => {
  room.git(room.project, 'init', '--initial-branch=main')
  room.git(room.project, 'commit', '--allow-empty', '--message=First')
  room.git(room.project, 'worktree', 'add', '../worktree')
  // This folder points at the project's repository, but git does not list it among the worktrees,
  // so it must get nothing.
  room.put({ 'outside/.git': `gitdir: ${join(room.project, '.git')}` })
  await change(ownPath(), { TOKEN: 'hush' })
  // The counts are totals, since "sent" is not emptied between the rounds.
  for (const [folder, count] of [
    ['../outside', 0],
    ['../worktree', 1],
  ] as const) {
    sessionFolder = folder
    // Without its "../" the folder name serves as session id. Each round so has a fresh session,
    // and the first cannot count as equipped in the second.
    await room.post(`/api/session/${folder.slice(3)}/prompt`, {})
    expect(sent).toHaveLength(count)
    await room.post('/api/terminal', { id: 'terminal_of_a_test', cwd: join(room.project, folder), cols: 80, rows: 24 })
    expect(terminals.at(-1)).toEqual(count ? { TOKEN: 'hush' } : {})
  }
})

test('a worktree that is a project itself has its own variables, and hands them on to those that are made from it', async () => {
  room.git(room.project, 'init', '--initial-branch=main')
  room.git(room.project, 'commit', '--allow-empty', '--message=First')
  room.git(room.project, 'worktree', 'add', '../w')
  const path = join(room.disk, 'w')
  const own = { id: projectIdForPath(path), path }
  await room.services.settings.change({ projects: [{ id: projectIdForPath(room.project), path: room.project }, own] })
  // The two values tell which project was asked: "live" must not turn up in any session below.
  await change(ownPath(), { TOKEN: 'live' })
  await change(`/api/projects/${own.id}/environment`, { TOKEN: 'trial' })
  sessionFolder = '../w'
  const made = await room.call<{ path: string }>('POST', '/api/git/worktrees', { directory: path }, { mode: 'new', branchName: 'next' })
  await room.post('/api/session/ses_1/prompt', {})
  // The server picks the place of the new worktree, so the session's folder is derived from its
  // answer.
  sessionFolder = relative(room.project, made.body.path)
  await room.post('/api/session/ses_2/prompt', {})
  // One that was made in a terminal is with the main checkout, and without that with what is open.
  room.git(path, 'worktree', 'add', '../by-hand')
  // With the main checkout no longer a project, the worktree made by hand can only be matched
  // through the other open checkout of the same repository.
  await room.services.settings.change({ projects: [own] })
  sessionFolder = '../by-hand'
  await room.post('/api/session/ses_3/prompt', {})
  expect(sent).toEqual(
    ['ses_1', 'ses_2', 'ses_3'].map((id) => ['PUT', `/api/session/${id}/environment`, { variables: { TOKEN: 'trial' } }]),
  )
})

test('a stranger’s work sees no variable before it is allowed, also in a session that brings some along', async () => {
  room.git(room.project, 'init', '--initial-branch=main')
  room.git(room.project, 'commit', '--allow-empty', '--message=First')
  room.git(room.project, 'worktree', 'add', '../worktree')
  await change(ownPath(), { TOKEN: 'hush' })
  const prompt = () => room.post('/api/session/ses_1/prompt', {})
  await prompt()
  await withholdParts(join(room.disk, 'worktree'))
  sessionFolder = '../worktree'
  // A moved session still holds TOKEN from its former folder. The event marks it as moved, so an
  // empty set is sent to replace that, where otherwise nothing would be sent.
  tell({ type: 'session.moved', data: { sessionID: 'ses_1' } })
  await prompt()
  // A session whose variables were withheld is not remembered as equipped, so the next prompt
  // after this brings them.
  await bringWithheld(join(room.disk, 'worktree'))
  await prompt()
  expect(sent.map((call) => (call as [string, string, object])[2])).toEqual(
    [{ TOKEN: 'hush' }, {}, { TOKEN: 'hush' }].map((variables) => ({ variables })),
  )
})

test('the question before a stranger’s work comes into a repository names the variables of all projects in it', async () => {
  room.git(room.project, 'init', '--initial-branch=main')
  room.git(room.project, 'commit', '--allow-empty', '--message=First')
  room.git(room.project, 'branch', 'pr-12')
  // This entry in the repository's config is all that sets the branch apart from an ordinary one.
  room.git(room.project, 'config', 'branch.pr-12.strangeWork', '{}')
  room.put({ 'project/inner/a.txt': '' })
  const path = join(room.project, 'inner')
  const inner = { id: projectIdForPath(path), path }
  // The stored id "p" does not matter: the server derives ids from paths, and so does ownPath.
  await room.services.settings.change({ projects: [{ id: 'p', path: room.project }, inner] })
  await change(ownPath(), { TOKEN: 'hush' })
  await change(`/api/projects/${inner.id}/environment`, { DEPLOY_KEY: 'hush' })
  const { body } = await room.call('POST', '/api/git/checkout', { directory: room.project }, { branch: 'pr-12' })
  // The inner project lies below the folder that is checked out, so its name is listed too, in
  // sorted order.
  expect(body).toMatchObject({ code: 'programs-unseen', withheld: { variables: ['DEPLOY_KEY', 'TOKEN'] } })
})

test('the set-up commands of a worktree have the variables of the project before those of the user', async () => {
  room.git(room.project, 'init', '--initial-branch=main')
  room.git(room.project, 'commit', '--allow-empty', '--message=First')
  await change('/api/config/environment', { ONE: 'user', TWO: 'user' })
  await change(ownPath(), { TWO: 'project' })
  // ONE is set by the user alone and TWO by both, so the file shows the fallback as well as the
  // order: "user project".
  const request = { mode: 'new', branchName: 'next', setupCommands: ['echo "$ONE $TWO" > seen.txt'] }
  const { body } = await room.call<{ path: string }>('POST', '/api/git/worktrees', { directory: room.project }, request)
  const read = () => readFileSync(join(body.path, 'seen.txt'), 'utf8')
  // The command may still be running when the request is answered. A missing file reads as null,
  // and polling goes on until the full line is there.
  await expect
    .poll(() => {
      try {
        return read()
      } catch {
        return null
      }
    })
    .toBe('user project\n')
})

test('a command prints more variables; what was typed comes first, and a failure takes none away', async () => {
  await change(ownPath(), { TWO: 'typed' })
  const run = async (command: string) => {
    await room.call('PATCH', ownPath(), {}, { command })
    return (await room.call('POST', `${ownPath()}/run`)).body
  }
  const read = () => variablesForFolders(room.services, [room.project])
  // All four commands add nothing: a failing exit, output that is not JSON, a name that is not
  // allowed, and no output, which counts as success with no variables. The typed TWO must outlast
  // each of them.
  for (const [command, status] of [
    ['exit 3', { state: 'failed', reason: 'exit', exitCode: 3 }],
    ['echo hush', { state: 'failed', reason: 'output' }],
    [`echo '{"NOT A NAME":"hush"}'`, { state: 'failed', reason: 'output' }],
    ['true', { state: 'applied', count: 0 }],
  ] as const) {
    expect(await run(command)).toEqual({ names: ['TWO'], command, status })
    expect(await read()).toEqual({ TWO: 'typed' })
  }

  // The quotes close around $TWO, so the shell fills in the typed value and ONE becomes "typed".
  // The number 3000 turns into text and the null is left out. The count is 3 because the printed
  // TWO is counted, though the typed one wins when read.
  const command = `test -e broken && exit 1; echo '{"ONE":"'$TWO'","TWO":"printed","PORT":3000,"GONE":null}'`
  expect(await run(command)).toEqual({ names: ['TWO'], command, status: { state: 'applied', count: 3 } })
  const all = { ONE: 'typed', TWO: 'typed', PORT: '3000' }
  expect(await read()).toEqual(all)
  // The command runs in the project folder, finds this file and exits with 1. What the last good
  // run printed must remain.
  room.put({ 'project/broken': '' })
  expect((await room.call('POST', `${ownPath()}/run`)).body).toMatchObject({ status: { state: 'failed' } })
  expect(await read()).toEqual(all)
  // Taking the command away also takes away what it printed; only the typed variable is left.
  await room.call('PATCH', ownPath(), {}, { command: null })
  expect(await read()).toEqual({ TWO: 'typed' })
})
