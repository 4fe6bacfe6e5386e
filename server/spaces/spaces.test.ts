/*
 * Drives a whole server over HTTP against real containers, then checks the container, the project
 * folder and the files on disk for what the server claims to have done. The tests share one
 * server, one project and the variable `id`, and several go on with the space and the files that
 * an earlier one has left, so they have to run in order and together. Requests go through `call`
 * and `ofSpace`, while `inSpace` goes straight to the container, past the server. `start` can be
 * called again on the same data folder, which is how a test plays a restart.
 */
import { execFileSync } from 'node:child_process'
import { once } from 'node:events'
import { existsSync, mkdirSync, mkdtempSync, readFileSync, renameSync, rmSync, writeFileSync } from 'node:fs'
import { createServer } from 'node:http'
import type { AddressInfo } from 'node:net'
import { tmpdir } from 'node:os'
import { delimiter, join } from 'node:path'
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest'
import { projectIdForPath } from '../../src/contract/projects'
import { newGoalPatch } from '../../src/contract/session-goals'
import type { ScheduledTask } from '../../src/contract/scheduled-tasks'
import type { ApplyPreview, NewSpace, SetupOutput, SpaceEntry } from '../../src/contract/spaces'
import { readEnvironment } from '../environment'
import { startSshServer } from '../git/ssh/test-ssh-server'
import { runTestGit } from '../git/test-git'
import { eventually } from '../opencode/test-opencode'
import { type RunningServer, startServer } from '../start'
import { buildPrograms, hasPodman, openTestEngine, withoutPodman } from './test-engine'

const log = { info: () => {}, warn: () => {} }
/**
 * For `expect.poll`: it asks again every 200 ms and gives up after two minutes. That is less than
 * the 300 seconds of a whole test, so the first wait that runs out can still fail with its own
 * assertion instead of a bare timeout.
 */
const patience = { timeout: 120_000, interval: 200 }

describe.skipIf(!hasPodman)(`spaces in real containers${withoutPodman}`, { timeout: 300_000 }, () => {
  let engine: ReturnType<typeof openTestEngine>
  let server: RunningServer
  let folder: string
  let project: string
  // The space that `ofSpace`, `inSpace` and `readEntry` act on. They read it at the moment of the
  // call, so a new value moves all of them to the new space at once. It stays set after a test,
  // which is what lets the next one go on there.
  let id: string

  // The name and address come with `-c`, so commits do not depend on the configuration of the
  // machine. The arguments follow directly, before any subcommand, which is why callers can begin
  // with a further `-C lib` that counts from the project folder.
  const git = (...args: string[]) => runTestGit(project, '-c', 'user.name=Ada', '-c', 'user.email=ada@example.org', ...args)
  const inProject = (name: string) => readFileSync(join(project, name), 'utf8')
  // Works only while the container runs. Where a command is expected to fail, callers append `||
  // true` or another `||` branch, so that the exit status of the whole stays zero and what was
  // printed can be compared.
  const inSpace = (command: string) => engine.run('exec', '--workdir', `/spaces/${id}`, `morvalen-${id}`, 'sh', '-c', command)

  // Does not look at whether a request succeeded: a refusal comes back as an ordinary value with a
  // `code`, which the tests compare. A call whose answer is not checked can therefore fail
  // unnoticed until a later assertion.
  async function call<Answer = { code?: string }>(method: string, path: string, body?: object): Promise<Answer> {
    const response = await fetch(server.address + path, {
      method,
      body: body && JSON.stringify(body),
      headers: { 'content-type': 'application/json' },
    })
    // A 204 has no body, and parsing it would reject. A body of `null` is something else and comes
    // through as `null`, as the answer to `/start` does.
    return response.status === 204 ? (undefined as Answer) : ((await response.json()) as Answer)
  }
  const ofSpace = <Answer = { code?: string }>(method: string, path: string, body?: object) =>
    call<Answer>(method, `/api/spaces/${id}${path}`, body)
  // Gives undefined once the space is gone from the list. Before spaces are switched on the route
  // answers with an object instead of a list, and `find` would throw.
  const readEntry = async () => (await call<SpaceEntry[]>('GET', '/api/spaces')).find((space) => space.id === id)

  // Needs the engine, the folder and the built agent from `beforeAll`. Port 0 takes any free port,
  // so the address may differ after a restart, and `call` reads it anew each time. The data folder
  // stays the same, so a second start finds what the first one wrote; the earlier server has to be
  // closed before.
  async function start(): Promise<void> {
    const environment = readEnvironment({
      PORT: '0',
      MORVALEN_DATA_DIR: join(folder, 'data'),
      MORVALEN_SPACE_IMAGE: engine.variables.MORVALEN_SPACE_IMAGE,
    })
    const agent = join(folder, 'agent', 'agent.js')
    server = await startServer({ ...environment, agentCommand: { command: process.execPath, arguments: [agent] } }, log)
    await server.services.openCode.waitUntilReady(20_000)
  }

  // `more` is spread last and replaces whole fields: a `network` given there would drop
  // `example.org` too, and a `projectDirectory` takes the place of the shared project.
  async function create(more: Partial<NewSpace> = {}): Promise<void> {
    const usual = {
      placeId: 'docker',
      name: 'Try it',
      start: 'uncommitted',
      network: { mode: 'allowlist', domains: ['example.org'] },
      setupCommands: [],
      grants: [],
    }
    // The answer comes before the space is ready, so the id has to be stored first for `readEntry`
    // to find the entry below.
    id = (await call<SpaceEntry>('POST', '/api/spaces', { projectDirectory: project, ...usual, ...more })).id
    // A space that ends in another state is noticed only when the patience has run out, and the
    // last entry polled then shows its `failure`.
    await expect.poll(readEntry, patience).toMatchObject({ state: 'running', failure: null })
  }

  /** Has the agent in the space play something, and answers its session. */
  async function play(script: string): Promise<string> {
    const { data } = await call<{ data: { id: string } }>('POST', '/api/session', { location: { directory: `/spaces/${id}` } })
    await call('POST', `/api/session/${data.id}/command`, { name: 'show', text: script })
    // Waits for the end of the script, so one that goes on for minutes must not be played this
    // way. The test that needs such a stream posts the command itself.
    await expect.poll(() => call('GET', `/api/session/${data.id}`), patience).toHaveProperty('data.outcome', 'succeeded')
    return data.id
  }

  // The environment has to be complete before `start`, because the server runs in this very
  // process and takes keys such as `KEY_OF_SERVER` from there. The hook has a time limit of its
  // own, since the one of the suite covers only tests.
  beforeAll(async () => {
    folder = mkdtempSync(join(tmpdir(), 'morvalen-spaces-'))
    project = join(folder, 'project')
    engine = openTestEngine()
    for (const [name, value] of Object.entries(engine.variables)) vi.stubEnv(name, value)
    vi.stubEnv('KEY_OF_SERVER', 'from the environment')
    vi.stubEnv('OPENCODE_CONFIG_DIR', join(folder, 'config'))
    vi.stubEnv('GIT_CONFIG_GLOBAL', join(folder, 'git.config'))
    // A filter that turns what git stores into capitals. No path uses it at first. Once a later
    // test names it for `ready` in the attributes of the project, git would store `done` as `DONE`
    // there, so a comparison made through the filter would see a change that nobody made.
    const loud = '[filter "loud"]\n  clean = tr a-z A-Z\n'
    writeFileSync(join(folder, 'git.config'), `[user]\n  name = Ada\n  email = ada@example.org\n${loud}`)
    await buildPrograms(join(folder, 'agent'))
    runTestGit(folder, 'init', '--quiet', '--initial-branch=main', 'project')
    mkdirSync(join(project, 'folder'))
    for (const [name, text] of Object.entries({ 'a.txt': 'one\ntwo\n', 'b.txt': 'b\n', '.gitignore': 'secret\n', 'folder/c.txt': 'c\n' }))
      writeFileSync(join(project, name), text)
    // A repository within the project. The outer one records only its commit and not the files in
    // it, which is why later previews list `lib/` apart from the changed paths.
    runTestGit(project, 'init', '--quiet', 'lib')
    writeFileSync(join(project, 'lib', 'd.txt'), 'd\n')
    // `lib` comes first because git can add a nested repository only when that has a commit to
    // point to. The other way round, `add --all` in the project would fail.
    for (const folder of ['lib', '.']) {
      git('-C', folder, 'add', '--all')
      git('-C', folder, 'commit', '--quiet', '--message', 'First')
    }
    // From here on the project has one change that is not committed, the third line of `a.txt`.
    // Many assertions rest on it: a status of ` M a.txt` alone means that the project is as the
    // user left it. The file `secret` is ignored by git and must not turn up in a space.
    writeFileSync(join(project, 'a.txt'), 'one\ntwo\nthree\n')
    writeFileSync(join(project, 'secret'), 'of this machine')
    await start()
    await server.services.settings.change({ projects: [{ id: 'p', path: project }] })
    expect(await call('GET', '/api/spaces')).toMatchObject({ code: 'spaces_off' })
    await call('PUT', '/api/spaces/status', { enabled: true })
  }, 300_000)
  // The question marks are for a `beforeAll` that failed halfway, when there may be no server or
  // engine yet. The folder goes last, as the server keeps its data in it until it is closed.
  afterAll(async () => {
    await server?.close()
    engine?.close()
    vi.unstubAllEnvs()
    rmSync(folder, { recursive: true, force: true })
  })

  test('a space that was called off leaves nothing, and one that the server did not live to finish stays until the user deletes it', async () => {
    const request = {
      projectDirectory: project,
      placeId: 'docker',
      name: 'Never',
      start: 'clean',
      network: { mode: 'open', domains: [] },
      setupCommands: [],
      grants: [],
    }
    const listContainers = () => engine.run('ps', '--all', '--quiet')
    // Looks on this machine for the folder of the space, and with `listContainers` covers both
    // things that a space can leave behind.
    const hasCopy = () => existsSync(join(folder, 'data', 'spaces', id))
    id = (await call<SpaceEntry>('POST', '/api/spaces', request)).id
    // It may be ready by now, and has to go all the same.
    await expect.poll(async () => (await readEntry())?.step, patience).toMatch(/start|ready/)
    expect(await ofSpace('DELETE', '')).toEqual({ chats: { archived: 0 }, failures: [] })
    // Read at once and without patience: by the time the deletion is answered, the entry, the
    // container and the folder have to be gone.
    expect([await readEntry(), await listContainers(), hasCopy()]).toEqual([undefined, '', false])

    // So a window asks that knows of nothing to lose.
    const callOff = { state: null }
    id = (await call<SpaceEntry>('POST', '/api/spaces', request)).id
    expect(await ofSpace('DELETE', '', callOff)).toEqual({ chats: { archived: 0 }, failures: [] })
    id = (await call<SpaceEntry>('POST', '/api/spaces', request)).id
    await expect.poll(readEntry, patience).toMatchObject({ state: 'running' })
    // The same request that was fine while the space was being made is refused now that it runs,
    // as there may be work in it by now. The refused space stays, and the rest of the test uses
    // it.
    expect(await ofSpace('DELETE', '', callOff)).toMatchObject({ code: 'CHANGED' })

    // As a crash leaves it, or a backup: the list says that it is being made, and there is a container.
    await server.close()
    // The list may be edited only after the server has closed, or the server could write over it.
    // Closing has left the space as `exited`, so the two replacements turn its entry into one that
    // is still being made. A pattern that no longer matches changes nothing and shows only below,
    // where `failed` is expected.
    const list = join(folder, 'data', 'spaces.json')
    const noted = readFileSync(list, 'utf8').replace(/"isLookedThrough": ?true/, '"isLookedThrough":false')
    writeFileSync(list, noted.replace(/"state": ?"exited"/, '"state":"preparing"'))
    // Closing the server has stopped the container too, so it is started by hand to be found
    // running, as after a crash.
    await engine.run('start', `morvalen-${id}`)
    await start()
    expect(await readEntry()).toMatchObject({ state: 'failed' })
    // The state is right as soon as the server is up, but the container is stopped in the
    // background, hence the poll. Only its running ends: the next line still finds the container
    // among all of them, while the folder of the space is gone, and it is the user's deletion that
    // removes the container.
    await expect.poll(() => engine.run('ps', '--quiet'), patience).toBe('')
    expect([await listContainers(), hasCopy()]).toEqual([expect.stringMatching(/./), false])
    expect(await ofSpace('GET', '/changes')).toMatchObject({ hasChanges: null })
    await ofSpace('DELETE', '')
    expect(await listContainers()).toBe('')
  })

  test('in the space of a folder that no commit has yet the agent works there all the same', async () => {
    const [known, fresh] = [
      { id: 'p', path: project },
      { id: 'fresh', path: join(project, 'fresh') },
    ]
    mkdirSync(fresh.path)
    await server.services.settings.change({ projects: [known, fresh] })
    await create({ projectDirectory: fresh.path, start: 'clean' })
    // The space holds the repository around the folder, so the agent works one level down. Git
    // records no empty folders, so `fresh` would be missing in a mere checkout. That `ls` prints
    // nothing, and does not complain, shows that the folder was made there.
    expect([(await readEntry())?.directory, await inSpace('ls fresh')]).toEqual([`/spaces/${id}/fresh`, ''])
    await ofSpace('DELETE', '')
    await server.services.settings.change({ projects: [known] })
    rmSync(fresh.path, { recursive: true })
  })

  test('a space has the files that were chosen, its keys, and only the network that it was given', async () => {
    // The two ways to hand over a key: this one carries the value itself, the next one only the
    // name of a variable that the server looks up. The difference shows after a stop, when only
    // the typed one has to be asked for again.
    const typed = { provider: 'typed', kind: 'model', variable: 'TYPED_KEY', source: { kind: 'typed', value: 'hush hush' } } as const
    const named = { provider: 'named', kind: 'model', variable: 'NAMED_KEY', source: { kind: 'env', name: 'KEY_OF_SERVER' } } as const
    const local = createServer((_request, answer) => answer.end('Here is the mill.')).listen(0, '127.0.0.1')
    // The port is chosen by the system and known only once the server listens, so it cannot be
    // read earlier.
    await once(local, 'listening')
    const { port } = local.address() as AddressInfo
    const address = `http://localhost:${port}/v1`
    mkdirSync(join(folder, 'config'))
    writeFileSync(
      join(folder, 'config', 'opencode.json'),
      JSON.stringify({ providers: { mill: { name: 'Mill', settings: { baseURL: address }, models: { stone: {} } } } }),
    )
    // The address says `localhost`, which inside a container would mean the container. The space
    // therefore reaches this service as `server.morvalen.internal` with the same port, and port 1
    // on that host stays closed because no grant names it.
    const mill = { provider: 'mill', kind: 'custom', address, source: { kind: 'none' } } as const
    // The first command is refused the network, but the semicolon lets it go on and succeed with
    // `echo`, which leaves `ready` behind. The second fails with 127, the status of a shell for an
    // unknown command, so the setup ends as failed at index 1.
    await create({
      setupCommands: ['curl --silent https://elsewhere.net; echo done > ready', 'missing-program'],
      grants: [typed, named, mill],
    })
    expect(await inSpace('cat a.txt lib/d.txt; git log --format=%s; ls secret || true; git status --short')).toMatch(
      /^one\ntwo\nthree\nd\nFirst\n M a.txt\n/,
    )
    await expect
      .poll(() => ofSpace<SetupOutput>('GET', '/setup'), patience)
      .toMatchObject({
        setup: { state: 'failed', index: 1, exitCode: 127 },
        output: 'bash: line 1: missing-program: command not found\n',
      })
    // A list within `toMatchObject` has to match in length as well, so exactly one attempt may
    // have been noted so far. This must stay before the next `curl` in the space.
    expect(await ofSpace('GET', '/network-journal')).toMatchObject({
      records: [{ host: 'elsewhere.net', port: 443, decision: 'deny:not-on-allowlist' }],
    })
    expect(await inSpace('curl --silent http://elsewhere.net http://127.0.0.1.example.net || true')).toContain(
      'may not reach elsewhere.net',
    )
    // A service of the user's own can be asked, and nothing beside it.
    expect(await inSpace(`curl --silent http://server.morvalen.internal:${port}/v1`)).toBe('Here is the mill.')
    expect(await inSpace('curl --silent http://server.morvalen.internal:1/')).toContain('may not reach')
    expect(JSON.stringify(await call('GET', `/api/model?directory=/spaces/${id}`))).toContain('"providerID":"mill"')
    local.close()
    // With `--noproxy` curl goes to the address directly. That this fails too shows that the
    // limits do not rest on programs heeding a proxy.
    expect(await inSpace('curl --silent --noproxy "*" http://1.1.1.1 || echo nowhere')).toBe('nowhere\n')
    expect(await readEntry()).toMatchObject({ wantedDomains: ['elsewhere.net', '127.0.0.1.example.net'] })
    await ofSpace('POST', '/domains', { domain: 'elsewhere.net' })
    expect(await readEntry()).toMatchObject({ wantedDomains: ['127.0.0.1.example.net'] })
    // `elsewhere.net` has left the list of wanted domains by being allowed, this one does so by
    // being declined. It is asked for once more afterwards, as a declined domain must not come
    // back with the next attempt.
    await inSpace('curl --silent http://tracker.net || true')
    await ofSpace('POST', '/domains/decline', { domain: 'tracker.net' })
    await inSpace('curl --silent http://tracker.net || true')
    expect(await readEntry()).toMatchObject({ wantedDomains: ['127.0.0.1.example.net'] })
    expect(await inSpace('curl --silent http://elsewhere.net || true')).not.toContain('not-on-allowlist')
    expect(await ofSpace('POST', '/domains', { domain: 'com' })).toMatchObject({ code: 'domain_invalid' })

    // The variables of each process are separated by zero bytes, which `tr` turns into lines.
    // Sorting puts `NAMED_KEY` before `TYPED_KEY`, so one pattern finds both, whichever process
    // has them.
    expect(await inSpace('cat /proc/[0-9]*/environ | tr "\\0" "\\n" | sort')).toMatch(
      /NAMED_KEY=from the environment[^]*TYPED_KEY=hush hush/,
    )
    expect(readFileSync(join(folder, 'data', 'spaces.json'), 'utf8')).not.toMatch(/hush hush|from the environment/)
    expect((await readEntry())?.needsAccess).toEqual([])
  })

  test('files, git, terminals and models of a space are its own', async () => {
    const inside = `/spaces/${id}`
    // The file holds `b`, which is no JSON, so `call` rejects and the catch gives `text`. A
    // refusal would come as JSON and be an object, and the comparison would fail.
    expect(await call('GET', `/api/fs/read?path=${inside}/b.txt`).catch(() => 'text')).toBe('text')
    expect(await call('POST', '/api/fs/write', { path: `${inside}/written`, content: 'from a window' })).toMatchObject({ success: true })
    expect(await inSpace('cat written')).toBe('from a window')
    expect(await call('GET', `/api/git/status?directory=${inside}`)).toMatchObject({
      current: 'main',
      files: expect.arrayContaining([expect.objectContaining({ path: 'written' })]),
    })
    expect(await call('GET', `/api/fs/find?query=b.txt&location%5Bdirectory%5D=${inside}`)).toMatchObject({ data: [{ path: 'b.txt' }] })
    expect(await call('GET', `/api/git/diff?path=a.txt&directory=${inside}`)).toMatchObject({ diff: expect.stringContaining('+three') })
    const question = { system: 'Be brief', prompt: 'Name this' }
    expect(await call('POST', `/api/small-model/generate?directory=${inside}`, question)).toEqual({ text: 'Name this' })
    await inSpace('echo "<h1>Hi</h1>" > page.html')
    const { grant } = await call<{ grant: string }>('POST', '/api/fs/preview', { path: `${inside}/page.html`, still: false })
    const page = await fetch(`${server.address}/api/fs/preview/${grant}${inside}/page.html`)
    expect([await page.text(), page.headers.get('content-security-policy')]).toEqual([
      '<h1>Hi</h1>\n',
      expect.stringContaining("script-src 'none'"),
    ])
    // The grant was given for a page of one space, and the same grant does not open a path in
    // another.
    expect((await fetch(`${server.address}/api/fs/preview/${grant}/spaces/s-other/page.html`)).status).toBe(403)
    await inSpace('rm page.html')
    // A repository can name programs that git starts. Here they would be the user's own.
    await inSpace(
      `git config core.fsmonitor "touch ${join(folder, 'outside')}; false"; git config filter.x.clean "touch ${join(folder, 'outside')}"; echo "* filter=x" > .gitattributes`,
    )
    await call('GET', `/api/git/status?directory=${inside}`)
    await ofSpace('GET', '/apply')
    // The path is one of this machine. Had either request started git here with the configuration
    // of the space, `touch` would have made the file. Inside the container the same command has no
    // such folder to write to.
    expect(existsSync(join(folder, 'outside'))).toBe(false)
    await inSpace('git config --remove-section filter.x; git config --unset core.fsmonitor; rm .gitattributes')
    // `${#word}` counts characters, and `é` is one only where the shell works in UTF-8; by bytes
    // it would be two. `rm` comes last, so the poll below, which waits for `written` to be gone,
    // ends only when the whole command is through.
    const action = { id: 'a', name: 'Look', command: 'pwd > place; word=é; echo "${#word} character" >> place; rm written' }
    await call('POST', '/api/terminal', { id: 'terminal_of_a_test', cwd: inside, cols: 80, rows: 24, action })
    await expect
      .poll(() => inSpace('cat place; ls written 2>&1 || true'), patience)
      .toMatch(new RegExp(`^${inside}\n1 character\n.*No such file`))
    await inSpace('rm place')
  })

  test('what was typed into a terminal of a space is told before it ends with that, and only what has left it goes on there', async () => {
    const list = (query: string) => call('GET', `/api/terminal/commands?${query}`)
    const listAll = () => inSpace('cat /proc/[0-9]*/cmdline | tr "\\0" " "')
    const size = { cols: 80, rows: 24 }
    // Opens a terminal and types into it through the service itself, with a plain object in place
    // of a window that follows. The `\r` in the texts is the Enter key.
    const type = async (terminal: string, text: string) => {
      await call('POST', '/api/terminal', { id: terminal, cwd: `/spaces/${id}`, ...size })
      const follower = { unread: 0, isUnseen: false, tell() {}, leaveBehind() {} }
      server.services.terminals.find(terminal)!.write(follower, text, size)
    }
    const terminal = 'shell_of_a_test_'
    // `detached` gives the child a session of its own, away from the terminal, and `unref` lets
    // node end without waiting for it. This `sleep 603` is the one that has to outlive the
    // terminal.
    const leave = `node -e 'child_process.spawn("sleep", ["603"], { detached: true, stdio: "ignore" }).unref()'`
    // The numbers tell the programs apart: 603 has left the terminal, 601 ignores the hangup but
    // is still of it, and 602 is an ordinary command in the foreground. Deleting the terminal has
    // to end 601 and 602 along with the shell, and to spare 603.
    await type(terminal, `${leave}; (trap "" HUP; exec sleep 601) & sleep 602\r`)
    await expect.poll(() => list(`id=${terminal}`), patience).toEqual({ commands: ['sleep'] })
    expect(await list(`below=/spaces/${id}`)).toEqual({ commands: ['sleep'] })
    await call('DELETE', `/api/terminal/${terminal}`)
    await expect.poll(listAll, patience).not.toMatch(/bash -l|sleep 60[12]/)
    expect(await listAll()).toContain('sleep 603')

    const left = 'left_by_its_shell'
    // The shell ends by itself here while its background job goes on. The job has not left the
    // terminal as 603 did, so deleting the terminal has to end it although the shell is long gone.
    await type(left, 'sleep 604 & exit\r')
    await expect.poll(() => server.services.terminals.find(left)?.info.status, patience).toBe('exited')
    expect(await listAll()).toContain('sleep 604')
    await call('DELETE', `/api/terminal/${left}`)
    await expect.poll(listAll, patience).not.toContain('sleep 604')
  })

  test('a command of a space that heeds no Ctrl+C ends when it is stopped', async () => {
    // A signal that the shell ignores is ignored by the programs it starts, so `sleep` does not
    // heed Ctrl+C either. The `true` at the end keeps the shell waiting as the parent of `sleep`,
    // so there are two processes to end.
    const action = { id: 'deaf', name: 'Deaf', command: 'trap "" INT; sleep 605; true' }
    await call('POST', '/api/terminal', { id: 'deaf_action_of_a_test', cwd: `/spaces/${id}`, cols: 80, rows: 24, action })
    const listAll = () => inSpace('cat /proc/[0-9]*/cmdline | tr "\\0" " "')
    // The space after the number matters: it stands for the zero byte that ends an argument, so
    // only the process itself matches, and not the text `sleep 605; true` in the command line of
    // its shell.
    await expect.poll(listAll, patience).toContain('sleep 605 ')
    await call('POST', '/api/terminal/deaf_action_of_a_test/stop')
    expect(await listAll()).not.toContain('sleep 605 ')
  })

  test('a space in which nobody can look for commands does not count as unused', async () => {
    await call('POST', '/api/terminal', { id: 'idle_shell_of_a_test', cwd: `/spaces/${id}`, cols: 80, rows: 24 })
    const isIdle = async () =>
      (await call<{ commands: string[] }>('GET', `/api/terminal/commands?below=/spaces/${id}`)).commands.length === 0
    await expect.poll(isIdle, patience).toBe(true)
    await engine.run('pause', `morvalen-${id}`)
    // Kept in a variable so that the container can go on before anything is asserted. A failing
    // `expect` in between would leave it frozen for the tests that follow.
    const wasIdle = await isIdle()
    await engine.run('unpause', `morvalen-${id}`)
    expect(wasIdle).toBe(false)
    await call('DELETE', '/api/terminal/idle_shell_of_a_test')
  })

  test('what the agent does there comes into the project exactly, and can be taken back', async () => {
    const session = await play('edit')
    expect(existsSync(join(project, 'morvalen-demo'))).toBe(false)
    await expect.poll(readEntry, patience).toMatchObject({ applicable: true })
    const as = { as: 'changes', removeAfterwards: false }

    // The user has not committed this file, and keeps it when it is discarded there.
    await inSpace('git checkout --quiet a.txt')
    expect(await ofSpace('POST', '/apply', as)).toMatchObject({ applied: { status: 'applied' } })
    // In the space `a.txt` is back to two lines, yet the project keeps its third. What is new are
    // the files of the agent and `ready`, which the setup made.
    expect([git('status', '--short'), inProject('a.txt')]).toEqual([' M a.txt\n?? morvalen-demo/\n?? ready\n', 'one\ntwo\nthree\n'])
    expect(await ofSpace('GET', '/apply')).toMatchObject({ newPaths: 0 })
    // Nobody has worked there since, whatever the project would make of these files by now.
    writeFileSync(join(project, '.git/info/attributes'), 'ready filter=loud\n')
    expect(await ofSpace('GET', '/apply')).toMatchObject({ newPaths: 0 })
    expect(await ofSpace('POST', '/apply', as)).toEqual({ applied: { status: 'nothing_to_apply' } })
    rmSync(join(project, '.git/info/attributes'))
    // A branch holds the files as they are in the space.
    await ofSpace('POST', '/apply', { as: 'branch', branch: 'as/there', removeAfterwards: false })
    expect(git('show', 'as/there:a.txt')).toBe('one\ntwo\n')
    await ofSpace('DELETE', '/apply')

    await inSpace(
      'rm b.txt ready; echo "TWO, twice" > a.txt; ln -s /etc/passwd link; chmod +x a.txt; git init --quiet inner; echo e > lib/d.txt; rm -r folder; echo file > folder; echo x > "two\nlines"',
    )
    // The eight do not include `lib/` and `inner/`, which are repositories of their own and listed
    // apart, nor `ready`, which came and went within the space. The `state` of this preview is
    // sent along further down, to apply just what was seen here.
    const preview = await ofSpace<ApplyPreview>('GET', '/apply')
    expect(preview).toMatchObject({
      changesRoute: 'open',
      changedPaths: 8,
      outerLinks: { paths: ['link'] },
      nestedRepositories: { paths: ['lib/', 'inner/'] },
      lastApplied: null,
    })

    // What git has no room for, as this filter says, would seem unchanged and go with the space.
    await inSpace(
      'git config filter.full.clean "echo No space left on device >&2; false"; git config filter.full.required true; mkdir -p .git/info; echo "a.txt filter=full" > .git/info/attributes',
    )
    // The filter is marked as required, so git fails instead of taking the file as it is, and its
    // message stands in for a full disk. When the comparison fails like this, the next line
    // expects the space to count as changed, so that deleting it does not look harmless.
    expect(await ofSpace('GET', '/apply')).toMatchObject({ code: 'disk_full' })
    expect(await ofSpace('GET', '/changes')).toMatchObject({ hasChanges: true, state: 'nobody can tell' })
    await inSpace('rm .git/info/attributes')

    writeFileSync(join(project, 'b.txt'), 'changed meanwhile\n')
    expect(await ofSpace('POST', '/apply', as)).toMatchObject({
      code: 'changes_do_not_apply',
      details: { changedMeanwhile: { paths: ['b.txt'] } },
    })
    expect(await ofSpace('GET', '/apply')).toMatchObject({ changesRoute: 'closed' })
    // One path that does not fit holds back all of them: `a.txt` would have applied, but is
    // untouched.
    expect(inProject('a.txt')).toBe('one\ntwo\nthree\n')
    writeFileSync(join(project, 'b.txt'), 'b\n')

    await inSpace('echo more > later')
    // `later` is not in the preview, so its state no longer fits. Once the file is gone, the same
    // state is accepted again further down, so it has to follow from what is there and not from
    // when something was changed.
    expect(await ofSpace('POST', '/apply', { ...as, state: preview.state })).toMatchObject({ code: 'CHANGED' })
    await inSpace('rm later')

    // What is committed on another branch is in no file, and would go with the space.
    const commit = 'git -c user.name=a -c user.email=a commit-tree -p HEAD -m Login HEAD^{tree}'
    await inSpace(`git branch feature/login $(${commit})`)
    expect(await ofSpace('GET', '/apply')).toMatchObject({ changedPaths: 8, otherWork: { paths: ['feature/login'] }, hasCommits: false })
    expect(await ofSpace('GET', '/changes')).toMatchObject({ otherWork: ['feature/login'] })
    expect(await ofSpace('POST', '/apply', { ...as, state: preview.state })).toMatchObject({ code: 'CHANGED' })
    await inSpace('git branch --quiet -D feature/login')
    expect(await ofSpace('GET', '/apply')).toMatchObject({ otherWork: { count: 0 } })

    // Both the extra file and the extra branch are gone again, so the state from the first preview
    // fits once more.
    expect(await ofSpace('POST', '/apply', { ...as, state: preview.state })).toEqual({ applied: { status: 'applied', appliedPaths: 8 } })
    expect(git('status', '--short')).toBe(' M a.txt\n D b.txt\n D folder/c.txt\n?? folder\n?? link\n?? morvalen-demo/\n?? "two\\nlines"\n')
    expect(inProject('a.txt')).toBe('TWO, twice\n')
    expect(await ofSpace('GET', '/apply')).toMatchObject({ newPaths: 0, lastApplied: expect.any(String) })

    // Taking back must not destroy later work, so it is refused while a file differs from what was
    // applied. Writing the applied text again is enough to allow it, whoever wrote it.
    writeFileSync(join(project, 'a.txt'), 'edited since\n')
    expect(await ofSpace('DELETE', '/apply')).toMatchObject({ code: 'changes_do_not_apply' })
    writeFileSync(join(project, 'a.txt'), 'TWO, twice\n')
    expect(await ofSpace('DELETE', '/apply')).toEqual({ paths: 8 })
    expect([git('status', '--short'), inProject('a.txt')]).toEqual([' M a.txt\n', 'one\ntwo\nthree\n'])

    expect(await ofSpace('POST', '/apply', { as: 'branch', branch: 'a..b', removeAfterwards: false })).toMatchObject({
      code: 'invalid_branch_name',
    })
    const branch = { as: 'branch', branch: 'from/space', removeAfterwards: true }
    // Applying and removing have separate outcomes: the branch is made although the space stays,
    // which is why the second try finds that it exists.
    expect(await ofSpace('POST', '/apply', branch)).toMatchObject({
      applied: { branch: 'from/space' },
      removal: { failures: [{ code: 'space_busy' }] },
    })
    // Repositories within it stay behind, and would be lost with the space.
    expect(await ofSpace('GET', '/changes')).toMatchObject({ hasChanges: true })
    expect(await ofSpace('POST', '/apply', branch)).toMatchObject({ code: 'branch_exists' })
    // Newest first: the work in the space under its name, then the third line of `a.txt` that the
    // user had not committed, then the commit of the project. The commit in the middle keeps the
    // user's own change apart from what was done in the space.
    expect(git('log', '--format=%s', 'from/space')).toBe('Try it\nWhat was not committed when the space was made\nFirst\n')
    expect(git('show', 'from/space:a.txt')).toBe('TWO, twice\n')
    expect(await call('GET', `/api/session/${session}/message`)).toHaveProperty('data')
  })

  test('a stopped space does nothing, keeps its chats, and goes on where it was', async () => {
    const {
      data: [session],
    } = await call<{ data: { id: string }[] }>('GET', `/api/session?directory=/spaces/${id}`)
    const address = `/api/session/${session!.id}`
    // Clears away both nested repositories, so that the waiting message is what keeps the space
    // from being removed below.
    await inSpace('rm -r inner; git -C lib checkout --quiet .')
    const queue = `/api/message-queue/sessions/${session!.id}`
    await call('PUT', `${queue}/hold`, { held: true, holder: 'test' })
    const item = { content: 'Later', text: 'Later', sendConfig: { providerID: 'demonstration', modelID: 'instant' } }
    await call('POST', `${queue}/items`, { directory: `/spaces/${id}`, item })
    expect(await ofSpace('POST', '/apply', { as: 'changes', removeAfterwards: true })).toMatchObject({
      applied: { status: 'applied' },
      removal: { failures: [{ message: expect.stringContaining('messages wait') }] },
    })
    // The queue is emptied before the hold is lifted, or the message could be sent after all.
    await call('DELETE', queue)
    await call('PUT', `${queue}/hold`, { held: false, holder: 'test' })
    const { sessions } = server.services
    await sessions.patchMetadata(session!.id, { morvalen: { goal: newGoalPatch({ id: 'g', objective: 'Bake bread' }) } })
    const model = { providerID: 'demonstration', id: 'steady' }
    const { data: busy } = await call<{ data: { id: string } }>('POST', '/api/session', { location: { directory: `/spaces/${id}` }, model })
    const readBusy = async () => JSON.stringify(await call('GET', `/api/session/${busy.id}/message`))
    await call('POST', `/api/session/${busy.id}/command`, { name: 'show', text: 'stream seconds=600' })
    await expect.poll(readBusy, patience).toContain('Flour and water')
    await ofSpace('POST', '/stop')
    // Nothing goes on by itself when it runs again.
    expect(sessions.metadata(session!.id)).toMatchObject({ morvalen: { goal: { status: 'paused' } } })
    // A typed key does not outlast this stop and has to be given again. The one named by a
    // variable can be read from the environment of the server once more, so it is not listed.
    expect(await readEntry()).toMatchObject({ state: 'exited', needsAccess: ['model:typed'] })
    expect(await engine.run('ps', '--quiet')).toBe('')

    // The folder of the project gets another name, and back.
    for (const [from, to] of [
      [project, `${project}-renamed`],
      [`${project}-renamed`, project],
    ] as const) {
      // Two rounds, so that the project has its old name again at the end, on which later tests
      // rely. In each the folder and the settings change together, and the space stays without a
      // project until the user confirms the folder that `/homes` offers.
      renameSync(from, to)
      await server.services.settings.change({ projects: [{ id: 'p', path: to }] })
      expect(await readEntry()).toMatchObject({ projectDirectory: null, projectFolder: { found: false } })
      expect(await ofSpace('GET', '/homes')).toEqual([to])
      await ofSpace('PUT', '/homes', { projectDirectory: to })
      expect(await readEntry()).toMatchObject({ projectDirectory: to, projectFolder: { found: true } })
    }

    await call('PUT', '/api/spaces/status', { enabled: false })
    expect(await call('GET', '/api/spaces/owners')).toEqual([{ id, name: 'Try it', projectDirectory: project, directory: `/spaces/${id}` }])
    await call('PUT', '/api/spaces/status', { enabled: true })
    expect(await call('POST', `${address}/prompt`, { text: 'Go on' })).toMatchObject({ code: 'space_not_running' })
    expect(JSON.stringify(await call('GET', '/api/session'))).toContain(session!.id)

    await server.close()
    // As if it had ended while it wrote, after all files but one.
    const list = join(folder, 'data', 'spaces.json')
    const book = JSON.parse(readFileSync(list, 'utf8'))
    const [space] = book.spaces
    // Turns a finished application into one cut short: `undo` becomes `writing`, with the present
    // base as its goal, and the base goes back to what it was. Deleting `b.txt` was part of that
    // application, so writing the file again below makes it the one step not yet done.
    Object.assign(space, { writing: { id: space.undo.id, at: space.undo.at, to: space.base }, base: space.undo.base, undo: null })
    writeFileSync(list, JSON.stringify(book))
    writeFileSync(join(project, 'b.txt'), 'b\n')
    await start()
    // The server finds the unfinished writing when it starts and takes it back. `a.txt`, already
    // written, gets its three lines again, while the copy in the space keeps the work, as the
    // `cat` after the start shows.
    await expect.poll(readEntry, patience).toMatchObject({ interruption: 'undone' })
    expect([git('status', '--short'), inProject('a.txt')]).toEqual([' M a.txt\n', 'one\ntwo\nthree\n'])
    await ofSpace('DELETE', '/interruption')
    expect(await readEntry()).toMatchObject({ interruption: null })
    expect(JSON.stringify(await call('GET', '/api/session'))).toContain(session!.id)
    expect(await ofSpace('POST', '/start')).toBeNull()
    expect(await inSpace('cat a.txt')).toBe('TWO, twice\n')
    // The agent was given time to write down what it had said so far.
    expect(await readBusy()).toContain('Flour and water')
    await call('DELETE', `/api/session/${busy.id}`)
    expect(await call('POST', `${address}/prompt`, { text: 'Go on' })).toHaveProperty('data')
  })

  test('a space whose container ends unseen counts as stopped, and only its chats outlive it', async () => {
    const {
      data: [session],
    } = await call<{ data: { id: string }[] }>('GET', `/api/session?directory=/spaces/${id}`)
    const address = `/api/session/${session!.id}`
    await engine.run('kill', `morvalen-${id}`)
    // No request has told the server of the end. `SpaceUpkeep` learns of it through the lost gate,
    // reads the state of the container and notes that, so the entry changes a little later.
    await expect.poll(readEntry, patience).toMatchObject({ state: 'exited' })
    expect(await ofSpace('GET', '/changes')).toMatchObject({ hasChanges: null, isAtWork: false, queued: 0, state: expect.any(String) })
    expect(await ofSpace('DELETE', '', { state: 'asked before that' })).toMatchObject({ code: 'CHANGED' })
    // Only one chat is left to archive, since the busy one was deleted at the end of the test
    // before.
    expect(await ofSpace('DELETE', '')).toEqual({ chats: { archived: 1 }, failures: [] })
    expect([
      await call('GET', '/api/spaces'),
      await engine.run('ps', '--all', '--quiet'),
      existsSync(join(folder, 'data', 'spaces', id)),
    ]).toEqual([[], '', false])
    await eventually(() => server.services.openCode.state(`/spaces/${id}`).ready).toBe(false)

    // After a restart the answers below can come only from what was written to disk.
    await server.close()
    await start()
    expect(await call('GET', '/api/spaces/deleted')).toEqual({ [`/spaces/${id}`]: { name: 'Try it', projectDirectory: project } })
    expect(await call('GET', address)).toMatchObject({ data: { time: { archived: expect.any(Number) } } })
    const newest = await call<{ data: { id: string; type: string }[]; cursor: { next: string } }>('GET', `${address}/message?limit=1`)
    // Messages come newest first, so the cursor after a page of one leads to all that is older:
    // the newest must not appear again, and the user's first message is the last in the list.
    const older = await call<typeof newest>('GET', `${address}/message?limit=500&cursor=${newest.cursor.next}`)
    expect(older.data.at(-1)?.type).toBe('user')
    expect(older.data.map((message) => message.id)).not.toContain(newest.data[0]!.id)
    expect(await call('POST', `${address}/prompt`, { text: 'Go on' })).toMatchObject({ code: 'space_not_found' })
    expect(await call('POST', '/api/morvalen/sessions/unarchive', { ids: [session!.id] })).toEqual({
      restored: [],
      failedIds: [session!.id],
    })
    // This was the last chat of the deleted space, so the note about the space and the folder of
    // its chats have to go with it.
    await call('DELETE', address)
    expect([await call('GET', '/api/spaces/deleted'), existsSync(join(folder, 'data', 'space-chats', id))]).toEqual([{}, false])
    expect(JSON.stringify(await call('GET', '/api/session'))).not.toContain(session!.id)
  })

  test('a scheduled task starts the space of its chat, as nobody may be there to do so', async () => {
    await create()
    const targetSessionId = await play('read')
    await ofSpace('POST', '/stop')
    const tasks = `/api/projects/${projectIdForPath(project)}/scheduled-tasks`
    const readTask = async () => (await call<{ tasks: ScheduledTask[] }>('GET', tasks)).tasks[0]!
    const schedule = { kind: 'daily', timezone: 'UTC', times: ['09:00'] }
    const execution = { prompt: 'list files', providerID: '', modelID: '', useDefaults: true }
    await call('PUT', tasks, { task: { name: 'Look', enabled: true, targetSessionId, schedule, execution } })
    // Runs the task at once instead of waiting for nine o'clock. The space is stopped at this
    // point, so the run can succeed only by starting it.
    await call('POST', `${tasks}/${(await readTask()).id}/run`)
    await expect.poll(readTask, patience).toMatchObject({ state: { lastStatus: 'success' } })
    expect(await readEntry()).toMatchObject({ state: 'running' })
    await call('DELETE', `${tasks}/${(await readTask()).id}`)
    await ofSpace('DELETE', '')
  })

  test('a space on another machine is worked with over ssh, and comes back when that was out of reach', async () => {
    const bin = join(folder, 'bin')
    mkdirSync(bin)
    execFileSync('ssh-keygen', ['-q', '-t', 'ed25519', '-N', '', '-f', join(folder, 'key')])
    // The path of the real program has to be found before `PATH` is changed, or the wrapper would
    // call itself without end. The wrapper adds a configuration of its own, so the keys and known
    // hosts of whoever runs the tests stay out of it.
    const realSsh = execFileSync('sh', ['-c', 'command -v ssh'], { encoding: 'utf8' }).trim()
    // The last two settings are ones that a user may well have. `RemoteCommand` would get in the
    // way of a command that the server passes to ssh, so the space has to work in spite of it.
    writeFileSync(
      join(folder, 'ssh.config'),
      `Host *\n  UserKnownHostsFile ${join(folder, 'known_hosts')}\n  IdentityFile ${join(folder, 'key')}\n  ForwardAgent yes\n  RemoteCommand ls\n`,
    )
    writeFileSync(join(bin, 'ssh'), `#!/bin/sh\nexec ${realSsh} -F ${join(folder, 'ssh.config')} "$@"\n`, { mode: 0o755 })
    vi.stubEnv('PATH', `${bin}${delimiter}${process.env.PATH}`)
    const far = await startSshServer([readFileSync(join(folder, 'key.pub'), 'utf8')], { hasShell: true })
    const machine = `ada@127.0.0.1:${far.port}`
    const name = (text: string) => call('PUT', '/api/spaces/machine', { machine: text })
    // A name that begins with a dash would be read by ssh as an option, and this one would run a
    // command on this machine. It has to be refused as a name. The next one is well formed, but
    // its host key has not been accepted yet.
    expect(await name(`-oProxyCommand=touch ${join(folder, 'outside')}`)).toMatchObject({ code: 'machine_invalid' })
    expect(await name(machine)).toMatchObject({ code: 'machine_unknown' })
    const address = new URLSearchParams({ address: `ssh://${machine}/space` })
    const seen = await call<{ fingerprint: string }>('GET', `/api/git/host-key?${address}`)
    expect(seen).toHaveProperty('fingerprint')
    expect(await call('POST', `/api/git/host-key?${address}`, seen)).toEqual({ success: true })
    expect(await name(machine)).toEqual({ machine })
    expect(await call('GET', '/api/spaces/places/machine')).toMatchObject({ id: 'machine', machine, available: true })

    // Holds a quote, a backslash and a variable, which each shell on the way could change. The
    // result has to be `it's \ /root`: all characters kept, and `$HOME` filled in only inside the
    // space.
    await create({ placeId: 'machine', name: 'Far', setupCommands: [`printf '%s' "it's \\ $HOME" > quoted`] })
    expect(await readEntry()).toMatchObject({ machine, placeId: 'machine' })
    await play('edit')
    expect(await ofSpace('GET', '/apply')).toMatchObject({ changesRoute: 'open' })
    await expect.poll(() => inSpace('cat quoted'), patience).toBe("it's \\ /root")
    // `test -t 0` succeeds only when the input is a terminal, so `place` appears only if a real
    // one reaches the space through ssh.
    const action = { id: 'far', name: 'Look', command: 'test -t 0 && pwd > place' }
    await call('POST', '/api/terminal', { id: 'terminal_of_far_away', cwd: `/spaces/${id}`, cols: 80, rows: 24, action })
    await expect.poll(() => inSpace('cat place || true'), patience).toBe(`/spaces/${id}\n`)

    await far.vanish()
    await expect.poll(readEntry, patience).toMatchObject({ state: 'unreachable', failure: { message: expect.stringContaining(machine) } })
    await far.comeBack()
    // Nobody asks for this start. `SpaceUpkeep` looks every 15 seconds whether a lost engine
    // answers again, and starts the space when it does.
    await expect.poll(readEntry, patience).toMatchObject({ state: 'running', failure: null })

    expect(await name('')).toEqual({ machine: null })
    expect(await readEntry()).toMatchObject({ state: 'unreachable', failure: { code: 'place_not_found' } })
    // The ssh server runs on this machine and leads to the same engine, so the test can look at it
    // directly. Forgetting the machine has to stop the container, and the space can still be
    // deleted afterwards, with nothing left. The ssh server is therefore closed last.
    expect(await engine.run('ps', '--quiet')).toBe('')
    expect(await ofSpace('DELETE', '')).toEqual({ chats: { archived: 1 }, failures: [] })
    expect(await engine.run('ps', '--all', '--quiet')).toBe('')
    await far.close()
  })

  test('what several windows ask for at the same moment counts once, or all of it', async () => {
    await create()
    const commands = ['echo x >> /tmp/runs']
    const setups = await Promise.all([1, 2].map(() => ofSpace('POST', '/setup', { commands })))
    // Either request may win, so the order of the two answers is left open. That the command ran
    // once is shown by the single line in `/tmp/runs`.
    expect(setups.map((answer) => answer?.code)).toEqual(expect.arrayContaining([undefined, 'space_busy']))
    await expect.poll(() => ofSpace('GET', '/setup'), patience).toMatchObject({ setup: { state: 'done' } })
    expect(await inSpace('cat /tmp/runs')).toBe('x\n')

    const domains = ['a.example', 'b.example', 'c.example']
    await Promise.all(domains.map((domain) => ofSpace('POST', '/domains', { domain })))
    // Each request adds to the same list, so two that read it at the same moment could lose a
    // domain. All three have to be there, in the order in which they were sent.
    expect(await readEntry()).toMatchObject({ network: { domains: ['example.org', ...domains] } })

    await Promise.all([ofSpace('POST', '/restart'), ofSpace('POST', '/stop')])
    expect(await readEntry()).toMatchObject({ state: 'exited' })
    const starting = ofSpace('POST', '/start')
    // Waits until the container is up while the start is still under way, so that switching off
    // falls into the middle of it. What the start answers is left open; what counts is that
    // nothing runs in the end.
    await expect.poll(() => engine.run('ps', '--quiet'), patience).not.toBe('')
    expect(await call('PUT', '/api/spaces/status', { enabled: false })).toEqual({ enabled: false, stillRunning: [] })
    await starting
    expect(await engine.run('ps', '--quiet')).toBe('')
    await call('PUT', '/api/spaces/status', { enabled: true })
    await ofSpace('DELETE', '')
  })
})
