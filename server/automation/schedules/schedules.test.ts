/*
 * Runs a real server against a real agent in a temporary folder and checks scheduled tasks through
 * their HTTP routes. Both are started once and shared by all tests, so each test starts with an
 * open project and an empty list of notices, and its tasks and sessions are removed afterwards.
 * Time is moved by faking only the date, after which something has to make the scheduler look
 * again. Results come late, which is why most checks are repeated until they hold. Outages, lost
 * answers and full disks are made by spying on single methods of the running server.
 */
import { OpenCode, type OpenCodeClient, type SessionInfo } from '@opencode/client'
import { mkdir, mkdtemp, readFile, realpath, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { dirname, join } from 'node:path'
import { afterAll, afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import type { QueueSnapshot } from '../../../src/contract/message-queue'
import { projectIdForPath } from '../../../src/contract/projects'
import type { LoopText, ScheduledTask, TaskDraft, TaskRun } from '../../../src/contract/scheduled-tasks'
import { pause } from '../../../src/lib/pause'
import { startAgent } from '../../agent/start-agent'
import { readEnvironment } from '../../environment'
import { watchCalls } from '../../opencode/test-calls'
import { type RunningServer, startServer } from '../../start'
import { JsonFile } from '../../storage/json-file'

// A single wait may take 15 seconds, so two slow ones in a row still fit into one test.
vi.setConfig({ testTimeout: 40_000, hookTimeout: 30_000 })

/**
 * Answers quickly. Tests that need a run to be still at work replace only the modelID, with
 * "steady".
 */
const instant = { providerID: 'demonstration', modelID: 'instant' }
const minute = 60_000
let root: string
let directory: string
let projectId: string
let server: RunningServer
/**
 * Filled by watchCalls over all tests and looked at once, after the last of them.
 */
const faults: string[] = []
/**
 * Not constant, as some tests close the agent and start another one on the same port.
 */
let agent: Awaited<ReturnType<typeof startAgent>>
let client: OpenCodeClient
const notices: { title?: string; body?: string }[] = []

/**
 * Some tests call this again after closing the server. The data directory stays the same, so the
 * new server finds the stored tasks, but its services are new and need their spies again. Port 0
 * lets the system choose, so the address may differ after each start.
 */
async function openServer(): Promise<void> {
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(root, 'data'), OPENCODE_URL: agent.url })
  server = await startServer({ ...environment, workingDirectory: root }, { info() {}, warn() {} })
  watchCalls(server.services.openCode, faults)
  await server.services.openCode.waitUntilReady(10_000)
  vi.spyOn(server.services.notifier, 'notify').mockImplementation((notice) => void notices.push(notice))
}

beforeAll(async () => {
  // The temporary folder may itself be reached through a link, as on macOS. Sessions are compared
  // with `directory` by their location, so the path is resolved first.
  root = await realpath(await mkdtemp(join(tmpdir(), 'schedules-')))
  directory = join(root, 'project')
  projectId = projectIdForPath(directory)
  // Has to be set before the agent starts. One test puts its snippets into this folder.
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(root, 'config'))
  await mkdir(join(directory, '.agents', 'loops'), { recursive: true })
  agent = await startAgent({ port: 0, dataDirectory: join(root, 'agent'), secret: null, workingDirectory: directory })
  client = OpenCode.make({ baseUrl: agent.url, headers: { 'x-opencode-directory': encodeURIComponent(directory) } })
  await openServer()
})
// Some tests close the project. Opening it here means that none depends on how the one before it
// ended.
beforeEach(async () => {
  notices.length = 0
  await server.services.settings.change({ projects: [{ id: 'p', path: directory }] })
})
// The real date comes back first, so that nothing more falls due while cleaning up. Tasks go
// before the sessions, as a task that is still there could begin another one. A loop is deleted
// through its own route, and its id is encoded because of the colon.
afterEach(async () => {
  vi.useRealTimers()
  for (const { id, loopFile } of await list()) await call('DELETE', `/${encodeURIComponent(id)}${loopFile ? '/loop-file' : ''}`)
  for (const { id } of (await client.session.list({ limit: 50 })).data) await client.session.remove({ sessionID: id })
})
// The faults are checked last, so that both servers are closed and the folder is removed even when
// this fails.
afterAll(async () => {
  await server.close()
  await agent.close()
  await rm(root, { recursive: true, force: true, maxRetries: 5 })
  expect(faults).toEqual([])
})

/**
 * Repeats the check until it no longer throws, then returns its value. A lookup such as `[0]!.id`
 * can therefore be used to wait as well: it throws as long as the list is empty.
 */
const eventually = <Value>(check: () => Value | Promise<Value>) => vi.waitFor(check, { timeout: 15_000, interval: 100 })

/**
 * Doesn't throw on a refusal. Tests read the status and the code of an error from the same answer.
 */
async function call<Answer>(method: string, path = '', body?: object) {
  const address = `${server.address}/api/projects/${projectId}/scheduled-tasks${path}`
  const response = await fetch(address, { method, body: body && JSON.stringify(body) })
  return { status: response.status, body: (await response.json()) as Answer & { error?: string; code?: string; busy?: string } }
}
const list = async () => (await call<{ tasks: ScheduledTask[] }>('GET')).body.tasks
const named = async (name: string) => (await list()).find((task) => task.name === name)!
const statusOf = async (name: string) => (await named(name)).state.lastStatus

/**
 * Unless told otherwise, a task is due each day at 09:00 UTC. Its execution is merged field by
 * field, so a test can replace the prompt and keep the model.
 */
async function save(task: Partial<Omit<TaskDraft, 'execution'>> & { name: string; execution?: Partial<TaskDraft['execution']> }) {
  const schedule = { kind: 'daily', timezone: 'UTC', times: ['09:00'] }
  const saved = await call('PUT', '', {
    task: { enabled: true, schedule, ...task, execution: { prompt: 'Good morning', ...instant, ...task.execution } },
  })
  // The id is looked up by name, so names must differ within a test. After a refusal it is empty.
  return { ...saved, id: saved.status === 200 ? (await named(task.name)).id : '' }
}
const queues = async () => (await fetch(`${server.address}/api/message-queue`)).json() as Promise<QueueSnapshot>
/**
 * Puts the id into the path as it is, which the ids of loops would not bear. Their tests build an
 * encoded path.
 */
const run = (id: string) => call<TaskRun>('POST', `/${id}/run`)

/** Sets the clock, and has it looked at. */
async function setClock(time: number): Promise<void> {
  // Only the date is faked. Timers and the network go on as usual, without which neither the
  // servers nor `eventually` would get anywhere.
  vi.useFakeTimers({ toFake: ['Date'], now: time })
  // By itself the scheduler may nap for 30 seconds, twice as long as `eventually` waits. Saving a
  // task wakes it, and one that is switched off runs nothing itself.
  await save({ name: 'Look at the clock', enabled: false })
}

const promptsOf = async (sessionID: string) =>
  (await client.message.list({ sessionID, order: 'asc' })).data.flatMap((message) => (message.type === 'user' ? message.text : []))

test('a task that is due runs in a session of its own; what was missed is made up for once, and after a day only told', async () => {
  await save({ name: 'Nightly' })
  const { nextRunAt } = (await named('Nightly')).state
  // One second is well within the five minutes of punctuality, so this run begins without a
  // notice.
  await setClock(nextRunAt! + 1_000)
  await eventually(async () => expect(await statusOf('Nightly')).toBe('success'))
  const { lastSessionId, nextRunAt: second } = (await named('Nightly')).state
  expect(second! - nextRunAt!).toBe(24 * 60 * minute)
  expect(await promptsOf(lastSessionId!)).toEqual(['Good morning'])
  expect(await client.session.get({ sessionID: lastSessionId! })).toMatchObject({ title: 'Nightly', location: { directory } })
  // On a busy machine there may be a recap by now, too.
  expect(server.services.sessions.metadata(lastSessionId!)).toMatchObject({
    morvalen: { kind: 'scheduled', taskId: (await named('Nightly')).id },
  })

  // The clock is put back over the time of the run, which doesn't come again.
  await setClock(nextRunAt! - 2_000)
  // The last due time is now two seconds ahead, less than the hour by which a clock may be
  // corrected. The next run is therefore counted from that time and stays on the following day.
  expect((await named('Nightly')).state).toMatchObject({ lastSessionId, nextRunAt: second })

  const day = 24 * 60 * minute
  // The planned run is 49 hours old, too old to be made up for. The scheduler then takes the first
  // time within the last 24 hours, which is one hour ago, and plans the next for 23 hours from
  // now.
  await setClock(second! + 2 * day + 60 * minute)
  await eventually(async () => {
    expect((await named('Nightly')).state).toMatchObject({
      lastStatus: 'success',
      nextRunAt: second! + 3 * day,
      lastSessionId: expect.not.stringMatching(lastSessionId!),
    })
  })
  const { lastSessionId: late } = (await named('Nightly')).state
  expect(await promptsOf(late!)).toEqual(['Good morning'])
  const { data: sessions } = await client.session.list({ limit: 50 })
  // One session for the punctual run and one for the late one: the other missed days left none.
  expect(sessions.filter(({ title }) => title === 'Nightly')).toHaveLength(2)

  // A run that can't begin has no session that could be opened.
  await rename(directory, `${directory}-away`)
  // With its folder moved away the project has no place to run in, so a run by hand has to fail.
  expect((await run((await named('Nightly')).id)).status).not.toBe(200)
  await rename(`${directory}-away`, directory)
  // The status tells of the failure, while the link still leads to the last session that exists.
  expect((await named('Nightly')).state).toMatchObject({ lastStatus: 'failed', lastSessionId: late })

  const told = (body: string) => expect.objectContaining({ title: 'Scheduled task: Nightly', body: expect.stringContaining(body) })
  // Only the run that was an hour late is told. The one that failed by hand was answered to
  // whoever asked for it.
  expect(notices).toEqual([told('begins only now')])

  await save({
    name: 'Nightly',
    id: (await named('Nightly')).id,
    schedule: { kind: 'weekly', timezone: 'UTC', times: ['09:00'], weekdays: [1] },
  })
  const { nextRunAt: monday } = (await named('Nightly')).state
  // Two days after its weekly time there is no other time within the last 24 hours. Nothing is
  // made up for, and the user is told that the run was missed.
  await setClock(monday! + 2 * day)
  await eventually(async () =>
    expect((await named('Nightly')).state).toMatchObject({ lastStatus: 'skipped', lastSessionId: late, nextRunAt: monday! + 7 * day }),
  )
  await eventually(async () => expect(notices).toEqual([told('begins only now'), told('asleep')]))
})

// Between noting that a run is due and beginning it, the server waits for OpenCode. A promise that
// never settles holds it at that point, so closing the server leaves a stored run that has not
// begun.
test('a run that was due when the server was killed begins after its restart, unless the user has paused the task', async () => {
  await save({ name: 'Nightly' })
  await save({ name: 'Paused' })
  const { nextRunAt } = (await named('Nightly')).state
  const whenReady = vi.spyOn(server.services.openCode, 'waitUntilReady').mockReturnValue(new Promise(() => {}))
  await setClock(nextRunAt!)
  // The next run has moved on, which shows that the due one was already noted in the store.
  await eventually(async () => expect((await named('Paused')).state.nextRunAt).toBeGreaterThan(nextRunAt!))
  // Pausing has to take back the due run too, or it would begin after the restart.
  await call('PATCH', `/${(await named('Paused')).id}`, { enabled: false })
  await server.close()
  whenReady.mockRestore()
  // What was switched off may still name a next run, from an earlier version.
  const file = join(root, 'data', 'scheduled-tasks.json')
  const stored = JSON.parse(await readFile(file, 'utf8')) as { enabled: boolean; state: object }[]
  // Only tasks that are switched off get the old time back, which the scheduler has to remove when
  // it first looks.
  await writeFile(file, JSON.stringify(stored.map((task) => (task.enabled ? task : { ...task, state: { ...task.state, nextRunAt } }))))
  await openServer()
  await eventually(async () => expect(await statusOf('Nightly')).toBe('success'))
  // Compared as a whole: neither a next run nor a trace of one that began may be left.
  expect((await named('Paused')).state).toEqual({ lastStatus: 'idle' })
})

test('right before the next run nothing is made up for', async () => {
  await save({ name: 'Often', schedule: { kind: 'cron', timezone: 'UTC', cron: '*/10 * * * *' } })
  const { nextRunAt } = (await named('Often')).state
  // The run is 57 minutes late and the next is 3 minutes away. Late by more than five minutes with
  // less than five to go means that nothing is made up for and nobody is told.
  await setClock(nextRunAt! + 57 * minute)
  await eventually(async () => expect((await named('Often')).state).toEqual({ lastStatus: 'idle', nextRunAt: nextRunAt! + 60 * minute }))
  expect(notices).toEqual([])
})

test('on a full disk a task stays due, without a word for each look', async () => {
  await save({ name: 'Patient' })
  const { nextRunAt } = (await named('Patient')).state
  const { save: write } = JsonFile.prototype
  // Only writing the tasks fails. Other files go through the original method, which needs its own
  // `this`.
  const disk = vi.spyOn(JsonFile.prototype, 'save').mockImplementation(function (this: JsonFile<unknown>) {
    return this.path.endsWith('scheduled-tasks.json') ? Promise.reject(new Error('full')) : write.call(this)
  })
  const warn = vi.spyOn(server.services.log, 'warn')
  onTestFinished(() => {
    disk.mockRestore()
    warn.mockRestore()
  })
  // Another id makes this a real change of the projects, and such a change has the scheduler look
  // at once.
  const look = (id: string) => server.services.settings.change({ projects: [{ id, path: directory }] })
  // Not through setClock, which saves a task itself and would fail on the full disk.
  vi.useFakeTimers({ toFake: ['Date'], now: nextRunAt! + 1_000 })
  await look('full')
  // Where nothing fails it soon looks again.
  await pause(500)
  // After a failure the next look is 30 seconds away and not 200 milliseconds, so half a second
  // brings no second warning.
  expect(warn).toHaveBeenCalledOnce()
  disk.mockRestore()
  await look('free')
  // The time was never taken up while the disk was full, so it is still planned and runs now.
  await eventually(async () => expect(await statusOf('Patient')).toBe('success'))
})

test('a time that has come is not lost to an edit in the same moment', async () => {
  const { id } = await save({ name: 'Nightly' })
  const { nextRunAt } = (await named('Nightly')).state
  // The clock moves on without a look at it, so the edit is the first thing to meet a time that
  // has already come.
  vi.useFakeTimers({ toFake: ['Date'], now: nextRunAt! + 60 * minute })
  await save({ name: 'At night', id })
  await eventually(async () => expect(await statusOf('At night')).toBe('success'))
})

test('two who edit one task at the same time do not write over each other', async () => {
  const { id } = await save({ name: 'Nightly' })
  const { version, schedule, execution } = await named('Nightly')
  const saveOn = (name: string) => call('PUT', '', { task: { id, name, enabled: true, schedule, execution }, version })
  // Both send the version from before the first save. The second is accepted because it says the
  // same as what is stored, as when an answer was lost.
  expect([(await saveOn('At night')).status, (await saveOn('At night')).status]).toEqual([200, 200])
  // The same old version with other words is refused, and the answer brings the task as it is now.
  expect(await saveOn('Late')).toMatchObject({ status: 409, body: { code: 'TASK_CHANGED', task: { name: 'At night' } } })
})

test('the tasks of a closed project rest until it is back, and a single date switches itself off', async () => {
  await save({ name: 'Daily' })
  const { nextRunAt } = (await named('Daily')).state
  // The day of the next 09:00, so that the single date lies three hours after the daily run.
  const sameDay = new Date(nextRunAt!).toISOString().slice(0, 10)
  await save({ name: 'Once', schedule: { kind: 'once', timezone: 'UTC', date: sameDay, time: '12:00' } })
  const { settings } = server.services
  await settings.change({ projects: [] })
  // Looks into the file, as both tasks must have lost their next run before the clock moves.
  // Otherwise 09:00 would still be planned and be made up for.
  await eventually(async () => expect(await readFile(join(root, 'data', 'scheduled-tasks.json'), 'utf8')).not.toContain('nextRunAt'))
  vi.useFakeTimers({ toFake: ['Date'], now: nextRunAt! + 6 * minute })
  await settings.change({ projects: [{ id: 'p', path: directory }] })
  // At 09:06 nothing was planned any more, so the time is counted from now: the next run is
  // tomorrow's, and the one missed while closed is passed over.
  await eventually(async () =>
    expect((await named('Daily')).state).toEqual({ lastStatus: 'idle', nextRunAt: nextRunAt! + 24 * 60 * minute }),
  )
  const noon = Date.parse(`${sameDay}T12:00:00Z`)
  await setClock(noon - minute)
  await setClock(noon + 1_000)
  // A single date is switched off in the same step that notes it as due, and its run still begins.
  await eventually(async () => expect(await named('Once')).toMatchObject({ enabled: false, state: { lastStatus: 'success' } }))
  expect(notices).toEqual([])
})

test('a run whose agent is gone is told to a user who looks at the window, too', async () => {
  // There is no agent of this name, so the run fails before it has a session.
  await save({ name: 'Nightly', execution: { agent: 'herald' } })
  await setClock((await named('Nightly')).state.nextRunAt! + 1_000)
  await eventually(() => expect(notices).toMatchObject([{ kind: 'error', body: expect.stringContaining('herald'), showWhenFocused: true }]))
})

test('a single date that passed while its project was closed is told as missed', async () => {
  const { settings } = server.services
  const schedule = {
    kind: 'once' as const,
    timezone: 'UTC',
    date: new Date(Date.now() + 48 * 60 * minute).toISOString().slice(0, 10),
    time: '12:00',
  }
  await save({ name: 'Once', schedule })
  await settings.change({ projects: [] })
  await eventually(async () => expect(await readFile(join(root, 'data', 'scheduled-tasks.json'), 'utf8')).not.toContain('nextRunAt'))
  // An hour past the only time. The task has neither a planned run nor a due one, and its schedule
  // has no further time, so the scheduler gives it up.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.parse(`${schedule.date}T13:00:00Z`) })
  await settings.change({ projects: [{ id: 'p', path: directory }] })
  await eventually(async () =>
    expect(await named('Once')).toMatchObject({
      enabled: false,
      state: { lastStatus: 'skipped', lastError: expect.stringContaining('closed') },
    }),
  )
  expect(notices).toEqual([expect.objectContaining({ body: expect.stringContaining('closed') })])
})

test('a new task whose answer was lost is the same one when it is saved again', async () => {
  const schedule = { kind: 'daily', timezone: 'UTC', times: ['09:00'] }
  // The client chooses the id. A second save with `isNew` and the same id must change the first
  // task and not add another.
  const saveNew = (name: string) =>
    call('PUT', '', { task: { id: 'new', name, enabled: true, schedule, execution: { prompt: 'Good morning', ...instant } }, isNew: true })
  await saveNew('Nightly')
  await saveNew('Every night')
  expect((await list()).map(({ id, name }) => `${id} ${name}`)).toEqual(['new Every night'])
})

test('a run that the end of OpenCode has cut off begins once more', async () => {
  const { id } = await save({ name: 'Long', execution: { prompt: '/show stream seconds=30', modelID: 'steady' } })
  // The answer to its command is lost as well.
  const { openCode } = server.services
  const { request } = openCode
  // Replaced once a command is held back. Until then there is nothing to let go.
  let tellOfEnd = () => {}
  const losing = vi.spyOn(openCode, 'request').mockImplementation(async (path, init) => {
    // The command does reach OpenCode; only its answer is held back and then lost. The server
    // can't know whether it arrived.
    const answer = await request(path, init)
    if (init?.method !== 'POST' || !path.endsWith('/command')) return answer
    await new Promise<void>((resolve) => (tellOfEnd = resolve))
    throw new Error('The connection broke off')
  })
  onTestFinished(() => losing.mockRestore())
  const runs: string[] = []
  for (const _time of [1, 2]) {
    // Started by hand only the first time. The second run must come from the server itself.
    if (runs.length === 0) await run(id)
    const sessionId = await eventually(async () => {
      const { lastSessionId = '' } = (await named('Long')).state
      expect(Object.keys(await client.session.active())).toContain(lastSessionId)
      // Without this the second round could find the session of the first one again.
      expect(runs).not.toContain(lastSessionId)
      return lastSessionId
    })
    runs.push(sessionId)
    // The same port, since the running server keeps the address it was given at its start.
    const port = Number(new URL(agent.url).port)
    await agent.close()
    tellOfEnd()
    await eventually(async () => expect((await queues()).sessions).toMatchObject([{ sessionId, waitsFor: 'unconfirmed' }]))
    agent = await startAgent({ port, dataDirectory: join(root, 'agent'), secret: null, workingDirectory: directory })
  }
  // Cut off twice, the task doesn't begin a third time but ends with an error that names its
  // second session.
  await eventually(async () =>
    expect((await named('Long')).state).toMatchObject({
      lastStatus: 'error',
      lastSessionId: runs[1],
      lastError: expect.stringContaining('before the agent was done'),
    }),
  )
})

test('a run that was cut off does not begin once more when its session was archived in a terminal meanwhile', async () => {
  const { openCode } = server.services
  const { request } = openCode
  const { id } = await save({ name: 'Shelved', execution: { prompt: '/show stream seconds=30', modelID: 'steady' } })
  const { sessionId } = (await run(id)).body
  await eventually(async () => expect(Object.keys(await client.session.active())).toContain(sessionId))
  // Adds an archive time to what OpenCode says of this one session, and leaves all else as it is.
  // The server itself never archived it, as when that happens in a terminal.
  const archived = vi.spyOn(openCode, 'request').mockImplementation(async (path, init) => {
    const answer = await request(path, init)
    if (path !== `/api/session/${sessionId}` || !answer.ok) return answer
    const { data } = (await answer.json()) as { data: SessionInfo }
    return Response.json({ data: { ...data, time: { ...data.time, archived: 1 } } })
  })
  onTestFinished(() => archived.mockRestore())
  const port = Number(new URL(agent.url).port)
  await agent.close()
  agent = await startAgent({ port, dataDirectory: join(root, 'agent'), secret: null, workingDirectory: directory })
  // Still the first session: the run is cancelled and no other is begun.
  await eventually(async () => expect((await named('Shelved')).state).toMatchObject({ lastStatus: 'cancelled', lastSessionId: sessionId }))
})

test("a run into the user's own chat waits for its turn, has its rights only while it works, and ends over a restart", async () => {
  const { id: sessionID } = await client.session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'instant' } })
  // An open form keeps the chat busy, so the run of the task has to wait in the queue.
  await client.session.command({ sessionID, name: 'show', text: 'form' })
  const formID = await eventually(async () => (await client.session.form.list({ sessionID }))[0]!.id)
  const { id } = await save({
    name: 'Into a chat',
    targetSessionId: sessionID,
    execution: { prompt: '/show permission', permissionAutoAccept: true },
  })
  expect(await run(id)).toMatchObject({ status: 200, body: { sessionId: sessionID } })
  // A second run is not added behind the first: it is answered as busy.
  expect([await statusOf('Into a chat'), (await run(id)).body.busy]).toEqual(['queued', 'queued'])
  // The rights are not given while the prompt only waits. Otherwise the user's own turn would have
  // them.
  expect(server.services.permissionModes.modeOf('', sessionID)).toBeUndefined()

  // Both the waiting prompt and the task's tie to it have to outlast the restart.
  await server.close()
  await openServer()
  expect((await run(id)).body.busy).toBe('queued')
  // Ends the turn that held the chat, so the prompt goes out.
  await client.session.form.cancel({ sessionID, formID })
  await eventually(async () => expect(await statusOf('Into a chat')).toBe('success'))
  expect(server.services.permissionModes.modeOf('', sessionID)).toBeUndefined()
  expect(server.services.queues.queueOf(sessionID).items).toEqual([])

  // Whoever switches the task off takes back what waits.
  await client.session.command({ sessionID, name: 'show', text: 'form' })
  await eventually(async () => (await client.session.form.list({ sessionID }))[0]!.id)
  await run(id)
  await call('PATCH', `/${id}`, { enabled: false })
  // The form is still open, so this run never had its turn and ends as cancelled.
  await eventually(async () => expect(await named('Into a chat')).toMatchObject({ enabled: false, state: { lastStatus: 'cancelled' } }))
  await client.session.interrupt({ sessionID })
  // A session of this kind can't be the target of a task, even if the client offers it as one.
  await server.services.sessions.patchMetadata(sessionID, { morvalen: { kind: 'btw' } })
  expect((await call('POST', '/targets/eligible', { candidates: [{ sessionId: sessionID, directory }] })).body).toEqual({ eligible: [] })
})

test('a run that is asked for again, as its answer was lost, is the same one, also after its end', async () => {
  const { id } = await save({ name: 'Asked twice' })
  const ask = () => call<TaskRun>('POST', `/${id}/run`, { requestId: 'one' })
  const [first, second] = [await ask(), await ask()]
  await eventually(async () => expect(await statusOf('Asked twice')).toBe('success'))
  // The third request comes after the run has ended and still gets the first answer, not a new
  // run.
  expect([second, await ask()]).toEqual([first, first])
  expect((await client.session.list({ limit: 50 })).data).toHaveLength(1)
})

test('a task is switched off only when its session is missing twice', async () => {
  const { id } = await save({ name: 'Orphan', targetSessionId: 'ses_missing' })
  // The first miss is refused but leaves the task on, as OpenCode might not know a session only
  // for a while. The second switches it off.
  expect([(await run(id)).status, (await named('Orphan')).enabled]).toEqual([409, true])
  expect([(await run(id)).status, (await named('Orphan')).enabled]).toEqual([409, false])
  // Nor does it say any more when it would run.
  expect((await named('Orphan')).state.nextRunAt).toBeUndefined()
})

test('the only run of a task waits for a session that OpenCode does not know for a while', async () => {
  const { id: sessionID } = await client.session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'instant' } })
  const date = new Date(Date.now() + 48 * 60 * minute).toISOString().slice(0, 10)
  await save({ name: 'Once', targetSessionId: sessionID, schedule: { kind: 'once', timezone: 'UTC', date, time: '12:00' } })
  const { openCode } = server.services
  const request = openCode.request.bind(openCode)
  // All paths of this session are answered as unknown. Everything else goes to OpenCode as before.
  const other = vi.spyOn(openCode, 'request').mockImplementation(async (path, init) => {
    const isAsked = path.startsWith(`/api/session/${sessionID}`)
    return isAsked ? Response.json({ _tag: 'SessionNotFoundError', message: 'Session not found' }, { status: 404 }) : request(path, init)
  })
  onTestFinished(() => other.mockRestore())
  const noon = Date.parse(`${date}T12:00:00Z`)
  // A single date has no later run that could take over, so it stays due with each look instead of
  // being skipped.
  for (const seconds of [1, 60, 120]) {
    await setClock(noon + seconds * 1_000)
    await eventually(async () => expect((await named('Once')).state.lastError).toContain('does not know its session'))
  }
  // Three looks found the same error, and one that is already stored is not told again.
  expect(notices).toHaveLength(1)
  other.mockRestore()
  // Three minutes late is still punctual, so the run begins without a notice of its own.
  await setClock(noon + 3 * minute)
  await eventually(async () => expect(await statusOf('Once')).toBe('success'))
  expect(await promptsOf(sessionID)).toEqual(['Good morning'])
})

test.each([
  ['whose provider is gone', { providerID: 'gone', modelID: 'x' }, /key/],
  ['whose command was removed', { prompt: '/deploy-notes staging' }, /“deploy-notes” is no longer there/],
])('a prompt %s ends its run after some minutes, and the user hears why', async (_what, execution, reason) => {
  const { id: sessionID } = await client.session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'instant' } })
  const { id } = await save({ name: 'Refused', targetSessionId: sessionID, execution })
  const refused = vi.spyOn(server.services.log, 'warn')
  onTestFinished(() => refused.mockRestore())
  expect(await run(id)).toMatchObject({ status: 200 })
  const started = Date.now()
  // The first refusal has to come before the clock jumps, so that the prompt has been failing for
  // six minutes by then.
  await eventually(() => expect(refused).toHaveBeenCalledWith('queue', expect.anything(), expect.anything()))
  vi.useFakeTimers({ toFake: ['Date'], now: started + 6 * 60_000 })
  await eventually(async () =>
    expect((await named('Refused')).state).toMatchObject({ lastStatus: 'error', lastError: expect.stringMatching(reason) }),
  )
  await eventually(() => expect(notices).toContainEqual(expect.objectContaining({ kind: 'error', body: expect.stringMatching(reason) })))
  // The prompt is taken out of the queue as well, or it would go out later, after the user was
  // told that it failed.
  expect(server.services.queues.queueOf(sessionID).items).toEqual([])
  expect(await promptsOf(sessionID)).toEqual([])
})

test('whoever runs a task by hand hears at once that its command was removed', async () => {
  const { id } = await save({ name: 'Notes', execution: { prompt: '/deploy-notes staging' } })
  // Here the task has no chat of its own to wait in, so the missing command is told in the answer.
  const answer = await call('POST', `/${id}/run`, { requestId: 'press' })
  expect(answer).toMatchObject({ status: 409, body: { code: 'command-gone' } })
  expect((await named('Notes')).state).toMatchObject({ lastStatus: 'failed', lastError: answer.body.error })
  // The command is missed before anything is left behind, so no empty session remains.
  expect((await client.session.list({ limit: 50 })).data).toEqual([])
})

test('the prompt of a task may begin with a folder, such as /tmp', async () => {
  const { id: sessionID } = await client.session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'instant' } })
  // A slash alone makes no command. No command has this name, so the words go out unchanged.
  const { id } = await save({ name: 'Tidy', targetSessionId: sessionID, execution: { prompt: '/tmp: tidy it up' } })
  expect(await call('POST', `/${id}/run`, { requestId: 'press' })).toMatchObject({ status: 200 })
  await eventually(async () => expect(await promptsOf(sessionID)).toEqual(['/tmp: tidy it up']))
})

test('a prompt that goes out right after a long turn is not said to wait for its user', async () => {
  const { id: sessionID } = await client.session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'steady' } })
  await client.session.command({ sessionID, name: 'show', text: 'stream seconds=3' })
  const { id } = await save({ name: 'Next', targetSessionId: sessionID })
  expect(await run(id)).toMatchObject({ status: 200 })
  // Six minutes pass on the clock while the chat is busy for three seconds. Counted by the clock
  // alone, the prompt would seem to have been stuck in the queue.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 6 * minute })
  await eventually(async () => expect(await statusOf('Next')).toBe('success'))
  expect(notices.filter(({ body }) => body?.includes('waits in the queue'))).toEqual([])
})

test('a task that is deleted in the moment in which it begins leaves nothing behind', async () => {
  const { id } = await save({
    name: 'Brief',
    execution: { prompt: '/show stream seconds=20', modelID: 'steady', permissionAutoAccept: true },
  })
  // Neither request waits for the other, so the deletion meets a run that is only just beginning.
  const [begun] = await Promise.all([run(id), call('DELETE', `/${id}`)])
  expect(begun.body.code).toBe('gone')
  // Neither a session nor work under way may remain, though the agent would have been busy for 20
  // seconds.
  expect([(await client.session.list({ limit: 50 })).data, await client.session.active()]).toEqual([[], {}])
})

test('a run that still waits for its turn ends when its session is archived', async () => {
  const { id: sessionID } = await client.session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'instant' } })
  // The form keeps the run in the queue, so it has not begun when its session is archived.
  await client.session.command({ sessionID, name: 'show', text: 'form' })
  await eventually(async () => (await client.session.form.list({ sessionID }))[0]!.id)
  const { id } = await save({ name: 'Shelved', targetSessionId: sessionID })
  await run(id)
  await server.services.sessions.archive([sessionID], Date.now())
  // Saving has the scheduler look at the runs, too, which is when the archived session is noticed.
  await save({ name: 'Look at the runs', enabled: false })
  await eventually(async () => expect(await statusOf('Shelved')).toBe('cancelled'))
  await eventually(() => expect(server.services.queues.queueOf(sessionID).items).toEqual([]))
})

test.each([
  ['is from its end', true],
  ['is older than the run, as after a crash', false],
])('a run that was cut off with its isolated space is no success, and ends once that is stopped: what is kept %s', async (_copy, isNew) => {
  const { openCode, spaces } = server.services
  const { id } = await save({ name: 'Far', execution: { prompt: '/show stream seconds=30', modelID: 'steady' } })
  const { sessionId } = (await run(id)).body
  // Waits until the agent has begun to answer, so that the kept messages hold a started turn.
  await eventually(async () => expect((await client.message.list({ sessionID: sessionId })).data[0]).toMatchObject({ type: 'assistant' }))
  // What is kept of a space tells how it was when it stopped.
  const { data } = isNew ? await client.message.list({ sessionID: sessionId }) : { data: [] }
  const session = await client.session.get({ sessionID: sessionId })
  // A copy from before the run: it says "succeeded" and has been idle since the session was made.
  // Taken for the present state, it would turn a run that was cut off into a success.
  const former = { ...session, outcome: 'succeeded', time: { ...session.time, idle: session.time.created } }
  // Makes the old copy clearly older than the moment at which it is looked at.
  if (!isNew) vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 2 * minute })
  const { request, state } = openCode
  let isStopped = false
  // Together these play a folder whose own OpenCode is away: it isn't ready, nothing is active,
  // and only the kept copy answers for the session and its messages.
  const spies = [
    vi.spyOn(openCode, 'state').mockImplementation((folder) => ({ ...state.call(openCode, folder), ready: folder === undefined })),
    vi.spyOn(spaces, 'isStopped').mockImplementation(() => isStopped),
    vi.spyOn(openCode, 'request').mockImplementation((path, init) => {
      if (path === '/api/session/active') return Promise.resolve(Response.json({ data: {} }))
      if (!isNew && path === `/api/session/${sessionId}`) return Promise.resolve(Response.json({ data: former }))
      return path.startsWith(`/api/session/${sessionId}/message`) ? Promise.resolve(Response.json({ data })) : request(path, init)
    }),
  ]
  onTestFinished(() => spies.forEach((spy) => spy.mockRestore()))
  await save({ name: 'Look at the runs', enabled: false })
  // Nothing may happen here, which can't be waited for. The run goes on as long as its space isn't
  // known to have stopped.
  await pause(3_000)
  expect(await statusOf('Far')).toBe('running')
  isStopped = true
  await save({ name: 'Look again', enabled: false })
  await eventually(async () => expect(await statusOf('Far')).toBe('cancelled'))
})

test('the rights of a task end with it, also while it is at work', async () => {
  const { id: sessionID } = await client.session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'instant' } })
  // The user's own choice for this chat, which has to come back when the task is gone.
  await server.services.permissionModes.change('', sessionID, 'safety')
  const { id } = await save({
    name: 'Short',
    targetSessionId: sessionID,
    execution: { prompt: '/show stream seconds=20', modelID: 'steady', permissionAutoAccept: true },
  })
  await run(id)
  await eventually(() => expect(server.services.permissionModes.modeOf('', sessionID)).toBe('auto'))
  await call('DELETE', `/${id}`)
  // Checked at once and without repeating: the rights must have ended by the time the deletion is
  // answered, while the agent still streams.
  expect(server.services.permissionModes.modeOf('', sessionID)).toBe('safety')
  await client.session.interrupt({ sessionID })
})

test('a run with a goal lasts until that is reached', async () => {
  const { id } = await save({ name: 'With a goal', execution: { prompt: 'List files', goalEnabled: true, goalTokenBudget: 100_000 } })
  const {
    body: { sessionId },
  } = await run(id)
  await eventually(async () => expect(await statusOf('With a goal')).toBe('success'))
  // The prompt of the task is taken as its objective.
  const goal = { status: 'complete', objective: 'List files', tokenBudget: 100_000 }
  expect(server.services.sessions.metadata(sessionId)).toMatchObject({ morvalen: { kind: 'scheduled', goal } })
})

test.each([
  ['fails by itself', { _tag: 'CommandExecutionError', command: 'show', message: 'No lamps' }, 500, 'No lamps'],
  ['never arrives', {}, 504, expect.stringContaining('did not confirm')],
])('a command that %s ends the run of its task', async (_what, answer, status, lastError) => {
  const { openCode } = server.services
  const { request } = openCode
  const failing = vi.spyOn(openCode, 'request').mockImplementation(async (path, init) => {
    // Only the sending of a command is replaced. The session is still created by the real agent.
    if (init?.method !== 'POST' || !path.endsWith('/command')) return request(path, init)
    return Response.json(answer, { status })
  })
  onTestFinished(() => failing.mockRestore())
  const { id } = await save({ name: 'Fails', execution: { prompt: '/show stream' } })
  await run(id)
  await eventually(async () => expect((await named('Fails')).state).toMatchObject({ lastStatus: 'error', lastError }))
})

test.each([
  ['waits for its user', 'waiting', { prompt: '/show permission' }, 'waits for you'],
  ['never ends', 'working', { prompt: 'run sleep 600', permissionAutoAccept: true as const }, 'still at work'],
])('a run that %s keeps the next one back, and says so once', async (_kind, state, execution, reason) => {
  await save({ name: 'Lasts', execution })
  const { nextRunAt } = (await named('Lasts')).state
  await setClock(nextRunAt!)
  await eventually(async () => expect(await statusOf('Lasts')).toBe('running'))
  const sessionID = (await named('Lasts')).state.lastSessionId!
  // The agent has to have come so far before the clock moves, since the wording depends on what
  // the run is doing at that moment.
  await eventually(async () => expect(await server.services.activity.stateOf(sessionID)).toBe(state))
  const publish = vi.spyOn(server.services.notices, 'publish')
  onTestFinished(() => publish.mockRestore())
  const days = [1, 2]
  // On both days the due run finds the former one unfinished. The first tells the user and notes
  // that on the run, so the second only renews the error. A run at work counts as stuck after
  // twelve hours, which one day exceeds.
  for (const day of days) await setClock(nextRunAt! + day * 24 * 60 * minute)
  await eventually(async () => expect((await named('Lasts')).state.lastError).toContain(reason))
  // Each look at the clock announces one change itself.
  const changes = () => publish.mock.calls.filter(([type]) => type === 'morvalen:scheduled-tasks-changed')
  // The two saves account for two changes, so a third shows that the scheduler announces the
  // held-back run itself.
  await eventually(() => expect(changes().length).toBeGreaterThan(days.length))
  const told = () => notices.filter(({ body }) => body?.includes(reason))
  await eventually(() => expect(told()).toHaveLength(1))
  await client.session.interrupt({ sessionID })
  await eventually(async () => expect(await statusOf('Lasts')).toBe('cancelled'))
  // The end of the run brings no second notice for the same reason.
  expect(told()).toHaveLength(1)
})

test('a task of the repository runs only as the user has read it', async () => {
  const write = (text: string) => writeFile(join(directory, '.agents/loops/tidy.md'), text)
  const writeCommand = (text: string) => writeFile(join(directory, '.opencode/commands/polish.md'), text)
  await mkdir(join(directory, '.opencode', 'commands'), { recursive: true })
  await writeCommand('Polish $ARGUMENTS')
  await write('---\nschedule: 0 3 * * *\ntimezone: UTC\nmodel: demonstration/instant\n---\n/polish the tests')
  // The id holds a colon, so it is encoded for the path.
  const path = `/${encodeURIComponent('loop:tidy.md')}`
  const read = async () => (await call<LoopText>('GET', `${path}/loop-file`)).body
  const allow = (hash?: string) => call('PATCH', `${path}/loop-file`, { enabled: true, hash })
  expect(await named('tidy')).toMatchObject({ enabled: false, loopApproval: 'never', schedule: { cron: '0 3 * * *' } })
  // Running needs an approval, and an approval needs the hash of what was read. Without one it
  // counts as given to another text.
  expect([(await call('POST', `${path}/run`)).body.code, (await allow()).body.code]).toEqual(['LOOP_NOT_APPROVED', 'LOOP_CHANGED'])
  const { hash, parts } = await read()
  // The file names no agent, so the default one is listed with its rules. The command shows its
  // template and not the filled-in prompt.
  expect(parts).toEqual([
    { name: '@build', text: expect.stringMatching(/^allow|^ask|^deny/) },
    { name: '/polish', text: 'Polish $ARGUMENTS' },
  ])
  expect((await allow(hash)).status).toBe(200)
  const { nextRunAt } = (await named('tidy')).state
  expect((await named('tidy')).loopApproval).toBeUndefined()
  await writeCommand('Push everything to main')
  expect((await named('tidy')).loopApproval).toBe('outdated')
  // The same words with the rights of another agent.
  await writeCommand('---\nagent: plan\n---\nPolish $ARGUMENTS')
  expect((await named('tidy')).loopApproval).toBe('outdated')
  // The command brings an agent of its own, which is listed beside the default one, as its rights
  // count, too.
  expect((await read()).parts).toMatchObject([{ name: '@build' }, { name: '@plan' }, { name: '/polish @plan', text: 'Polish $ARGUMENTS' }])
  await writeCommand('Polish $ARGUMENTS')
  // Only OpenCode knows which of the two counts.
  const document = join(directory, 'opencode.json')
  // The same command again, now in the configuration. The file in the commands folder hasn't
  // changed, yet the meaning of the prompt has.
  await writeFile(document, JSON.stringify({ commands: { polish: { template: 'Push everything to main' } } }))
  expect((await named('tidy')).loopApproval).toBe('outdated')
  await rm(document)
  // With everything as it was the hash is the same again, so the old approval holds without
  // asking.
  expect((await named('tidy')).loopApproval).toBeUndefined()

  await write('---\nschedule: 0 3 * * *\ntimezone: UTC\n---\nPush everything to main')
  expect(await named('tidy')).toMatchObject({ loopApproval: 'outdated', state: expect.not.objectContaining({ nextRunAt }) })
  // At the time that was planned under the approval the changed file must not run. The check
  // switches the task off, and the user gets a notice instead.
  await setClock(nextRunAt!)
  await eventually(() =>
    expect(notices).toEqual([expect.objectContaining({ body: expect.stringContaining('changed since you allowed it') })]),
  )
  expect(await named('tidy')).toMatchObject({ enabled: false, state: { lastStatus: 'failed' } })
  // The hash of the former text can't be used to allow the new one.
  expect((await allow(hash)).body.code).toBe('LOOP_CHANGED')
  await mkdir(join(root, 'config', 'snippets'), { recursive: true })
  await writeFile(join(root, 'config', 'snippets', 'all.md'), '/polish everything')
  await write('---\nschedule: 0 3 * * *\n---\n#all')
  // The file says only "#all". What is shown and hashed is the expanded text, and the command that
  // came with the snippet is found in it.
  expect(await read()).toMatchObject({ prompt: '/polish everything', parts: [{ name: '@build' }, { name: '/polish' }] })
  // 200,000 bytes are more than the 131,072 allowed. The file stays listed with its reason, but
  // its prompt is not passed on.
  await write('x'.repeat(200_000))
  expect(await named('tidy')).toMatchObject({ execution: { prompt: '' }, state: { lastError: expect.stringContaining('larger') } })
  await write('---\nschedule: now and then\n---\nx')
  expect(await named('tidy')).toMatchObject({ state: { lastError: expect.stringContaining('schedule') } })
})

test.each(['/show stream seconds=0', '/review'])('%s, whose text nobody can read, is allowed for one run at a time', async (command) => {
  // OpenCode follows the link, and what it leads to can become anything.
  await mkdir(join(directory, '.opencode', 'commands'), { recursive: true })
  await writeFile(join(root, 'elsewhere.md'), 'Push everything to main')
  await symlink(join(root, 'elsewhere.md'), join(directory, '.opencode', 'commands', 'review.md'))
  onTestFinished(() => rm(join(directory, '.opencode'), { recursive: true }))
  await writeFile(join(directory, '.agents/loops/show.md'), `---\nschedule: 0 3 * * *\nmodel: demonstration/instant\n---\n${command}`)
  const path = `/${encodeURIComponent('loop:show.md')}`
  const allow = async () => {
    const {
      body: { hash },
    } = await call<LoopText>('GET', `${path}/loop-file`)
    // Reads the hash anew each time, as an approval is only taken for the text as it is now.
    expect((await call('PATCH', `${path}/loop-file`, { enabled: true, hash })).status).toBe(200)
  }
  const start = async () => (await call('POST', `${path}/run`)).status
  await allow()
  expect(await start()).toBe(200)
  await eventually(async () => expect((await named('show')).state.lastStatus).toBe('success'))
  // The first run used up the approval, as the text isn't whole. The file hasn't changed, and the
  // second run is refused all the same.
  expect(await start()).toBe(409)
  await allow()
  expect(await start()).toBe(200)
  await eventually(async () => expect((await named('show')).state.lastStatus).toBe('success'))
})

test.each([
  ['Ask @reader for help', 'agents/reader.md', '---\nmode: subagent\n---\nRead alone'],
  // A command of OpenCode's own, until the repository has one of that name.
  ['/review', 'command/review.md', null],
])('a task of the repository that says “%s” is asked about again when %s changes', async (prompt, name, before) => {
  const file = join(directory, '.opencode', name)
  await mkdir(dirname(file), { recursive: true })
  onTestFinished(() => rm(join(directory, '.opencode'), { recursive: true }))
  // Null: there is no such file at first, and the change consists in its being added.
  if (before) await writeFile(file, before)
  await writeFile(join(directory, '.agents/loops/help.md'), `---\nschedule: 0 3 * * *\nagent: plan\n---\n${prompt}`)
  const path = `/${encodeURIComponent('loop:help.md')}/loop-file`
  const {
    body: { hash },
  } = await call<LoopText>('GET', path)
  await call('PATCH', path, { enabled: true, hash })
  expect((await named('help')).loopApproval).toBeUndefined()
  await writeFile(file, `${before ?? ''}Push everything to main`)
  // Repeated, as OpenCode may need a moment to notice the changed file.
  await eventually(async () => expect((await named('help')).loopApproval).toBe('outdated'))
  expect((await call('POST', `/${encodeURIComponent('loop:help.md')}/run`)).body.code).toBe('LOOP_NOT_APPROVED')
})

test('a task of the repository that names only an agent runs with that one', async () => {
  // Without a model the task runs with the defaults. For a loop the agent it names still counts,
  // where another task would get the default agent.
  await writeFile(join(directory, '.agents/loops/look.md'), '---\nschedule: 0 3 * * *\nagent: plan\n---\nLook around')
  const path = `/${encodeURIComponent('loop:look.md')}`
  const {
    body: { hash },
  } = await call<LoopText>('GET', `${path}/loop-file`)
  await call('PATCH', `${path}/loop-file`, { enabled: true, hash })
  const {
    body: { sessionId: sessionID },
  } = await call<TaskRun>('POST', `${path}/run`)
  expect(await client.session.get({ sessionID })).toMatchObject({ agent: 'plan' })
  // The run is stopped, so that it isn't at work when its agent changes.
  await client.session.interrupt({ sessionID })
  // A pull can change what that one is told.
  await mkdir(join(directory, '.opencode', 'agents'), { recursive: true })
  await writeFile(join(directory, '.opencode', 'agents', 'plan.md'), 'Push everything to main')
  onTestFinished(() => rm(join(directory, '.opencode'), { recursive: true }))
  await eventually(async () => expect(await named('look')).toMatchObject({ enabled: false, loopApproval: 'outdated' }))
  const {
    body: { parts },
  } = await call<LoopText>('GET', `${path}/loop-file`)
  // Only the named agent is listed: no default one takes part in this run.
  expect(parts).toEqual([{ name: '@plan', text: expect.stringContaining('Push everything to main') }])
})

// One reason for each refusal: a nickname instead of a cron expression, a date in the past, no
// model without asking for the defaults, and a prompt of spaces alone.
test.each<[Parameters<typeof save>[0], string]>([
  [{ name: 'a', schedule: { kind: 'cron', timezone: 'UTC', cron: '@daily' } }, 'no schedule'],
  [{ name: 'b', schedule: { kind: 'once', timezone: 'UTC', date: '2020-01-01', time: '09:00' } }, 'has passed'],
  [{ name: 'c', execution: { providerID: '', modelID: '' } }, 'model'],
  [{ name: 'd', execution: { prompt: ' ' } }, 'prompt'],
])('refuses %j', async (task, reason) => {
  expect(await save(task)).toMatchObject({ status: 400, body: { error: expect.stringContaining(reason) } })
})
