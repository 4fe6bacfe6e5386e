/*
 * Runs a real server and a real agent in one temporary folder and follows a session's goal through
 * its life: judged after a turn, continued, blocked, paused, forked and resumed. Requests from the
 * server to the agent pass through a mock that answers the judge's questions from `verdicts` and
 * lets most others through. The tests share the server, the agent and the variables below, so they
 * depend on running one after the other and on putting back the flags, settings and mocks they
 * change. Goals move on in the background, which is why results are polled with `eventually`
 * instead of being read once.
 */
import { OpenCode, type OpenCodeClient } from '@opencode/client'
import { mkdir, mkdtemp, realpath, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { newGoalPatch } from '../../../src/contract/session-goals'
import type { GoalMetadata, MorvalenMetadata } from '../../../src/contract/sessions'
import { startAgent } from '../../agent/start-agent'
import { readEnvironment } from '../../environment'
import { generatePath, instructionsPath } from '../../opencode/experimental-calls'
import { watchCalls } from '../../opencode/test-calls'
import { type RunningServer, startServer } from '../../start'

// One `eventually` may poll for 30 seconds, so a test needs more than Vitest's default; two that
// both run to their end already use up the 60.
vi.setConfig({ testTimeout: 60_000, hookTimeout: 30_000 })

let root: string
let directory: string
let server: RunningServer
let agent: Awaited<ReturnType<typeof startAgent>>
let client: OpenCodeClient
/** What the judge says, one answer after the other; the last one again and again. */
let verdicts: (string | Error)[] = []
/**
 * Prompts that reached the judge, in order. Emptied before each test, so `judged[0]` is the first
 * one of the running test.
 */
const judged: string[] = []
/**
 * Handed to `watchCalls` and not emptied between tests: whatever gathers here fails the whole run
 * in `afterAll`.
 */
const faults: string[] = []
/** What the agent is told to go on with never reaches it. */
let isDeaf = false
/** All sessions are in an isolated space that has lost the key of their provider. */
let isKeyLost = false
/** Only the project's configuration names the provider of all sessions. */
let isProviderOfProject = false
/**
 * The arguments of the calls to `notifier.tell`, which the mock records instead of carrying out.
 */
const told: unknown[][] = []

/**
 * Tests call this again after `server.close()` to play a restart: the data folder and the agent
 * stay the same, but the services, their mocks and, with port 0, usually the address are new. A
 * mock that a test laid over the former `openCode` is gone after that.
 */
async function openServer(): Promise<void> {
  const environment = readEnvironment({ PORT: '0', MORVALEN_DATA_DIR: join(root, 'data'), OPENCODE_URL: agent.url })
  server = await startServer({ ...environment, workingDirectory: root }, { info() {}, warn() {} })
  const { openCode, notifier } = server.services
  watchCalls(openCode, faults)
  // Bound before the spy is installed; otherwise the mock would end up calling itself.
  const request = openCode.request.bind(openCode)
  vi.spyOn(openCode, 'request').mockImplementation(async (path, init) => {
    // The server gets a success for a message that the agent never sees, so it has to notice by
    // itself that no turn follows.
    if (isDeaf && path.endsWith('/synthetic')) return Response.json({ data: {} })
    if (isKeyLost && path === '/api/model') return Response.json({ data: [{ providerID: 'other' }] })
    // The pattern ends after the session's id, so messages and other paths below a session are not
    // touched. The real session is fetched and only its location is replaced.
    if (isKeyLost && /^\/api\/session\/ses[^/]*$/.test(path)) {
      const { data } = (await (await request(path, init)).json()) as { data: object }
      return Response.json({ data: { ...data, location: { directory: '/spaces/s-abcdefghijkl' } } })
    }
    const isOfSession = /^\/api\/session\/ses[^/]*\/generate$/.test(path)
    if (path !== generatePath && !isOfSession) return request(path, init)
    // Just one of the two ways to generate text works at a time. With the flag off, the path of a
    // session answers 404; with it on, the general path does, which forces the judge to ask
    // through the session.
    if (isProviderOfProject !== isOfSession) return Response.json({ _tag: 'ProviderNotFoundError', message: 'Unknown' }, { status: 404 })
    const { prompt } = JSON.parse(String(init?.body)) as { prompt: string }
    // Other features may generate text over the same paths. The heading that `judgeGoal` puts
    // first tells its prompts apart.
    if (!prompt.includes('The goal:')) return request(path, init)
    judged.push(prompt)
    // The last verdict is not shifted out: `['continue', 'done']` gives "continue" once and "done"
    // from then on. A test that expects a judgement needs at least one entry.
    const verdict = verdicts.length > 1 ? verdicts.shift()! : verdicts[0]!
    if (verdict instanceof Error) return Response.json({ message: verdict.message }, { status: 500 })
    // The verdict is JSON inside a text, as a model would write it. The note is predictable, so
    // tests can look for "It is done".
    return Response.json({ data: { text: JSON.stringify({ verdict, note: `It is ${verdict}`, missing: 'The crust' }) } })
  })
  const readState = openCode.state.bind(openCode)
  // The folder of the isolated space exists only in the mocked replies, so the state is read
  // without a folder meanwhile.
  vi.spyOn(openCode, 'state').mockImplementation((folder) => readState(isKeyLost ? undefined : folder))
  vi.spyOn(notifier, 'tell').mockImplementation((...notice) => void told.push(notice))
  await openCode.waitUntilReady(10_000)
}

beforeAll(async () => {
  // The system's temporary folder can be a symbolic link, as on macOS. Its real path keeps folders
  // comparable when another process reports them resolved.
  root = await realpath(await mkdtemp(join(tmpdir(), 'goals-')))
  directory = join(root, 'project')
  // Set before the agent and the server start, so that the user's own configuration stays out and
  // a later test can put snippets and commands there.
  vi.stubEnv('OPENCODE_CONFIG_DIR', join(root, 'config'))
  await mkdir(directory)
  agent = await startAgent({ port: 0, dataDirectory: join(root, 'agent'), secret: null, workingDirectory: directory })
  // This client talks to the agent directly, past the server and its mocks. The folder is encoded
  // because a header can't carry every character of a path.
  client = OpenCode.make({ baseUrl: agent.url, headers: { 'x-opencode-directory': encodeURIComponent(directory) } })
  await openServer()
})
beforeEach(() => {
  // Emptied in place, since the mocks hold on to these same arrays. `verdicts` and the flags are
  // not reset here.
  judged.length = told.length = 0
})
afterAll(async () => {
  // The server goes first because it depends on the agent, and the folder last because both keep
  // data in it. The faults are checked at the very end, so that a failure there doesn't prevent
  // the cleaning up.
  await server.close()
  await agent.close()
  await rm(root, { recursive: true, force: true, maxRetries: 5 })
  expect(faults).toEqual([])
})

/**
 * Tries again as long as the check throws, so an `expect` inside it works as the condition. It
 * resolves to what the check returns.
 */
const eventually = <Value>(check: () => Value | Promise<Value>) => vi.waitFor(check, { timeout: 30_000, interval: 100 })
const newSession = async () =>
  (await client.session.create({ location: { directory }, model: { providerID: 'demonstration', id: 'instant' } })).id
/**
 * Read from the server's own services and not from the agent; undefined as long as the session has
 * no goal.
 */
const goalOf = (id: string) => (server.services.sessions.metadata(id) as { morvalen?: MorvalenMetadata }).morvalen?.goal
/**
 * This is a patch: tests name only the fields they change, such as the status when a goal is
 * paused or resumed.
 */
const setGoal = (id: string, goal: object) => server.services.sessions.patchMetadata(id, { morvalen: { goal } })
/**
 * The given fields come last and win over the defaults, even over the id, which is otherwise
 * derived from the session.
 */
const begin = (id: string, goal: Partial<GoalMetadata> = {}) =>
  setGoal(id, newGoalPatch({ id: `goal-${id}`, objective: 'Bake bread', ...goal }))
/**
 * Resolves to the message that was sent, not to its answer. Whoever needs the turn to be over
 * calls `session.wait` afterwards.
 */
const say = (sessionID: string, text: string) => client.session.prompt({ sessionID, text })

/**
 * Goes through the server and not through `client`, because it is the server that pauses the goal
 * in a fork.
 */
async function forkOf(id: string): Promise<string> {
  const response = await fetch(`${server.address}/api/session/${id}/fork`, { method: 'POST', body: '{}' })
  return ((await response.json()) as { data: { id: string } }).data.id
}

/**
 * The texts with which the server told the agent to go on, oldest first. Other messages map to an
 * empty list, which `flatMap` drops.
 */
async function goOnMessages(sessionID: string): Promise<string[]> {
  const { data } = await client.message.list({ sessionID, order: 'asc' })
  return data.flatMap((message) => (message.type === 'synthetic' && message.metadata?.source === 'morvalen-goal' ? message.text : []))
}

test("the agent goes on until the goal is reached; what was said and used before doesn't count, and only the end is told", async () => {
  const id = await newSession()
  // This turn is over before the goal begins. It leaves text and tokens behind that must not be
  // counted for the goal.
  await say(id, 'Something else')
  await client.session.wait({ sessionID: id })
  verdicts = ['continue', 'done']
  await begin(id)
  await say(id, 'Bake bread')
  await eventually(() =>
    expect(goalOf(id)).toMatchObject({ status: 'complete', turnsUsed: 2, note: 'It is done', evaluationProviderID: 'demonstration' }),
  )
  expect(judged[0]).not.toContain('Something else')
  const [goOn, ...others] = await goOnMessages(id)
  // What the judge found missing comes before the objective; `[^]*` also matches across line
  // breaks. Two turns need just one such message.
  expect([goOn, others]).toEqual([expect.stringMatching(/The crust[^]*Bake bread/), []])
  expect(told).toEqual([['completion', id, 'It is done']])
  const { tokens } = await client.session.get({ sessionID: id })
  expect(goalOf(id)!.tokensUsed).toBeGreaterThan(0)
  // The session's sum includes the turn before the goal, so the goal's share has to be smaller.
  expect(goalOf(id)!.tokensUsed).toBeLessThan(tokens.input + tokens.output + tokens.reasoning)
})

// Each row has a name, the verdict that is repeated, the fields of the goal and what must become
// of it. A budget of one token is used up by the first turn, yet "done" still wins over it.
test.each<[string, string | Error, Partial<GoalMetadata>, Partial<GoalMetadata>]>([
  ['without progress it is left alone', 'stuck', {}, { status: 'blocked', statusReason: 'It is stuck', turnsUsed: 3 }],
  ['its budget ends it', 'continue', { tokenBudget: 1 }, { status: 'budgetLimited', turnsUsed: 1 }],
  ["a budget that is used up doesn't spoil what was reached", 'done', { tokenBudget: 1 }, { status: 'complete' }],
])('%s', async (_what, verdict, goal, expected) => {
  const id = await newSession()
  verdicts = [verdict]
  await begin(id, goal)
  await say(id, 'Bake bread')
  await eventually(() => expect(goalOf(id)).toMatchObject(expected))
  expect(told).toHaveLength(1)
  // The first turn comes from the person, so three turns mean two messages to go on, and one turn
  // means none. The last row names no count and ends at once, hence 0.
  expect(await goOnMessages(id)).toHaveLength(expected.turnsUsed ? expected.turnsUsed - 1 : 0)
})

test('an agent that does not answer is not told to go on for ever', async () => {
  const [id, other] = await Promise.all([newSession(), newSession()])
  verdicts = ['continue']
  isDeaf = true
  await begin(id)
  await say(id, 'Bake bread')
  // The first judgement follows the prompt, and the end of the other session brings one more in
  // each of the three rounds, which makes four. No new turn has happened in between, so
  // `turnsUsed` stays 1.
  for (const times of [1, 2, 3]) {
    await eventually(() => expect(judged).toHaveLength(times))
    // The end of any session has all of them looked at.
    await say(other, 'Hello')
    await client.session.wait({ sessionID: other })
  }
  await eventually(() => expect(goalOf(id)).toMatchObject({ status: 'blocked', statusReason: 'The agent has not answered.', turnsUsed: 1 }))
  isDeaf = false
  expect(judged).toHaveLength(4)
})

test('a goal in an isolated space goes to no other provider while its own lacks its key', async () => {
  const [id, other] = await Promise.all([newSession(), newSession()])
  verdicts = ['continue', 'done']
  isKeyLost = true
  // Put back even when an expectation fails, because the tests after this one use the same mock.
  onTestFinished(() => void (isKeyLost = false))
  await begin(id)
  await say(id, 'Bake bread')
  await client.session.wait({ sessionID: id })
  // That nothing happens can't be polled for, so the server gets three seconds in which it could
  // have judged or gone on.
  await new Promise((resolve) => setTimeout(resolve, 3_000))
  expect([judged, await goOnMessages(id)]).toEqual([[], []])
  isKeyLost = false
  // The goal was only put off. Once the key is back, the end of another session is enough to have
  // it judged.
  await say(other, 'Hello')
  await eventually(() => expect(goalOf(id)).toMatchObject({ status: 'complete', turnsUsed: 2 }))
})

test('a goal is judged by the model of its session where only the project knows the provider', async () => {
  isProviderOfProject = true
  onTestFinished(() => void (isProviderOfProject = false))
  const id = await newSession()
  verdicts = ['continue', 'done']
  await begin(id)
  await say(id, 'Bake bread')
  // The general path answers 404 here, so the verdict comes through the session itself and is
  // recorded under the session's own model.
  await eventually(() => expect(goalOf(id)).toMatchObject({ status: 'complete', turnsUsed: 2, evaluationModelID: 'instant' }))
})

test('turns count from the moment a goal is taken up again', async () => {
  // With a limit of one turn the first "continue" already ends the goal.
  await server.services.settings.change({ sessionGoalMaxTurns: 1 })
  const id = await newSession()
  verdicts = ['continue']
  await begin(id)
  await say(id, 'Bake bread')
  await eventually(() => expect(goalOf(id)).toMatchObject({ status: 'budgetLimited', turnsUsed: 1 }))
  verdicts = ['continue', 'done']
  await setGoal(id, { status: 'active', statusReason: 'resumed' })
  // `turnsUsed` runs on over both stretches, 1 + 1 = 2, while the limit of 1 applies only to the
  // turns since the goal was resumed.
  await eventually(() => expect(goalOf(id)).toMatchObject({ status: 'complete', turnsUsed: 2 }))
  // The settings outlive this test, and later ones need more than one turn.
  await server.services.settings.change({ sessionGoalMaxTurns: 50 })
})

test('a fork works towards the goal only once its user says so, and pays nothing for what was done before', async () => {
  const id = await newSession()
  verdicts = ['continue']
  // The budget is far too large to be reached, so it can't be what ends the goal.
  await begin(id, { tokenBudget: 1_000_000 })
  await say(id, 'Bake bread')
  await eventually(() => expect(goalOf(id)?.turnsUsed).toBeGreaterThan(0))
  const fork = await forkOf(id)
  // Without this pause the first session would go on in the background and take the verdict that
  // is meant for the fork.
  await setGoal(id, { status: 'paused' })
  expect(goalOf(fork)).toMatchObject({ status: 'paused', statusReason: 'paused in fork' })
  const { tokensUsed } = goalOf(fork)!
  verdicts = ['done']
  await setGoal(fork, { status: 'active', statusReason: '' })
  // "done" ends the goal without another turn, so the amount the fork started with must not have
  // changed.
  await eventually(() => expect(goalOf(fork)).toMatchObject({ status: 'complete', tokensUsed }))
})

test('whoever judges a goal learns what its command and snippets stand for', async () => {
  await mkdir(join(root, 'config', 'snippets'), { recursive: true })
  await writeFile(join(root, 'config', 'snippets', 'crisp.md'), 'with a crisp crust')
  await mkdir(join(root, 'config', 'commands'), { recursive: true })
  await writeFile(join(root, 'config', 'commands', 'taste.md'), 'Taste $ARGUMENTS')
  const id = await newSession()
  verdicts = ['done']
  await begin(id, { objective: '/taste the bread #crisp' })
  await say(id, 'Bake bread')
  // The snippet is put in place of `#crisp`, whereas the command stays as it was typed and its
  // template follows below, with `$ARGUMENTS` left unfilled.
  await eventually(() => expect(judged[0]).toMatch(/\/taste the bread with a crisp crust\n\n“\/taste” stands for this:\nTaste \$ARGUMENTS/))
})

test('a message that waits brings its goal with it when its turn comes', async () => {
  const id = await newSession()
  // The open form keeps the session busy, so the message sent next has to wait in the queue.
  await client.session.command({ sessionID: id, name: 'show', text: 'form' })
  // As long as there is no form, reading `id` throws, and that makes `eventually` try again.
  const formID = await eventually(async () => (await client.session.form.list({ sessionID: id }))[0]!.id)
  verdicts = ['done']
  const sendConfig = { providerID: 'demonstration', modelID: 'instant' }
  const item = { content: 'Bake', text: 'Bake', sendConfig, goal: { objective: 'Bake bread', tokenBudget: null } }
  await fetch(`${server.address}/api/message-queue/sessions/${id}/items`, { method: 'POST', body: JSON.stringify({ directory, item }) })
  // A waiting message must not set its goal early, or the turn still running would be judged by
  // it.
  expect(goalOf(id)).toBeUndefined()
  await client.session.form.cancel({ sessionID: id, formID })
  await eventually(() => expect(goalOf(id)).toMatchObject({ objective: 'Bake bread', status: 'complete', turnsUsed: 1 }))
})

test('whoever stops the agent or takes something back pauses the goal; one that nothing was done for is left alone', async () => {
  verdicts = ['continue']
  const [stopped, reverted, refused] = await Promise.all([newSession(), newSession(), newSession()])
  // This question is answered before the goal begins, and nothing is said afterwards, so there is
  // no work to judge.
  await say(refused, 'An old question')
  await client.session.wait({ sessionID: refused })
  await Promise.all([begin(stopped), begin(reverted), begin(refused)])
  await client.session.command({ sessionID: stopped, name: 'show', text: 'stream seconds=30' })
  // The interruption has to hit a running turn; the stream of 30 seconds leaves time for that.
  await eventually(async () => expect(Object.keys(await client.session.active())).toContain(stopped))
  await client.session.interrupt({ sessionID: stopped })
  await say(reverted, 'Bake bread')
  await client.session.wait({ sessionID: reverted })
  const { data } = await client.message.list({ sessionID: reverted })
  await client.session.revert.stage({ sessionID: reverted, messageID: data.find(({ type }) => type === 'user')!.id })
  await eventually(() =>
    expect([goalOf(stopped), goalOf(reverted)]).toMatchObject([
      { status: 'paused', statusReason: 'aborted' },
      { status: 'paused', statusReason: 'reverted' },
    ]),
  )

  await server.close()
  await openServer()
  // The end of any session has all of them looked at.
  verdicts = ['done']
  const other = await newSession()
  await begin(other, { objective: 'Bake a cake' })
  await say(other, 'Bake a cake')
  await eventually(() => expect(goalOf(other)?.status).toBe('complete'))
  // Only the cake was judged, although the restart and the end of its session had the server look
  // at the other goals too. The goal without any work stays active.
  expect([judged, goalOf(refused)?.status]).toEqual([[expect.stringContaining('Bake a cake')], 'active'])
})

test('after a long absence of the server a goal waits for its user, after a short one it goes on', async () => {
  const [old, recent] = [await newSession(), await newSession()]
  for (const id of [old, recent]) await begin(id)
  // Dated back thirteen hours before the server closes, so that the next start takes it for a long
  // absence. The other goal keeps its fresh time.
  await setGoal(old, { updatedAt: Date.now() - 13 * 60 * 60_000 })
  await server.close()
  await openServer()
  await eventually(() => expect(goalOf(old)).toMatchObject({ status: 'paused', statusReason: expect.stringContaining('server was off') }))
  expect(goalOf(recent)?.status).toBe('active')
})

test('after a restart the agent has its tools from the first turn in which it goes on', async () => {
  // The turn runs while the server is off, in a folder that no test has used before, so nothing
  // can have prepared the tools there.
  await server.close()
  await mkdir(join(root, 'kitchen'))
  const location = { directory: join(root, 'kitchen') }
  const { id } = await client.session.create({ location, model: { providerID: 'demonstration', id: 'instant' } })
  const { id: promptId } = await say(id, 'Bake bread')
  await client.session.wait({ sessionID: id })
  await openServer()
  const { openCode } = server.services
  // Wraps the mock that is already installed instead of replacing it, so the judge's answers keep
  // working.
  const ask = vi.mocked(openCode.request).getMockImplementation()!
  const tools: string[][] = []
  vi.mocked(openCode.request).mockImplementation(async (path, init) => {
    // Looks at the tools at the very moment the agent is told to go on; a check after the turn
    // would come too late to prove the order.
    if (path === `/api/session/${id}/synthetic`) tools.push((await client.mcp.list({ location })).data.map(({ name }) => name))
    return ask(path, init)
  })
  verdicts = ['continue', 'done']
  // The prompt is older than the goal. Naming it as the last message accounted for makes the
  // answer after it count as the goal's work.
  await begin(id, { lastAccountedMessageID: promptId })
  await eventually(() => expect(goalOf(id)?.status).toBe('complete'))
  expect(tools).toEqual([['morvalen']])
  vi.mocked(openCode.request).mockImplementation(ask)
})

test('whoever pauses a goal while the next turn is prepared is heard', async () => {
  const [id, other] = [await newSession(), await newSession()]
  const { openCode } = server.services
  const ask = vi.mocked(openCode.request).getMockImplementation()!
  vi.mocked(openCode.request).mockImplementation(async (path, init) => {
    // The request for the instructions belongs to preparing the next turn, so the pause falls
    // between the verdict and the message to go on.
    if (path === instructionsPath(id)) await setGoal(id, { status: 'paused' })
    return ask(path, init)
  })
  verdicts = ['continue', 'done']
  await begin(id)
  await say(id, 'Bake bread')
  await eventually(() => expect(goalOf(id)?.status).toBe('paused'))
  // The first goal has used up "continue", so this one gets "done". Its completion also gives a
  // wrongly sent message time to show up.
  await begin(other)
  await say(other, 'Bake bread')
  await eventually(() => expect(goalOf(other)?.status).toBe('complete'))
  expect(await goOnMessages(id)).toEqual([])
  vi.mocked(openCode.request).mockImplementation(ask)
})

test('a turn that was cut off or failed is one without progress, also when nothing was answered by then, time and again', async () => {
  const [silent, refused, answered] = [await newSession(), await newSession(), await newSession()]
  const { openCode } = server.services
  verdicts = ['done']
  const ask = vi.mocked(openCode.request).getMockImplementation()!
  // As an agent that ended in the middle of its work tells it, or one whose model can't be reached.
  vi.mocked(openCode.request).mockImplementation(async (path, init) => {
    // With a limit of one, the newest message could be the assistant's, and nothing would be left
    // after the filter below. Nine leave room for the prompt.
    const response = await ask(path.replace('limit=1&', 'limit=9&'), init)
    const id = [silent, refused, answered].find((one) => path === `/api/session/${one}`)
    const isOfSilent = [silent, refused].some((one) => path.startsWith(`/api/session/${one}/message`))
    if (!id && !isOfSilent) return response
    // The same code handles two kinds of reply: an object for the session and a list for its
    // messages. An outcome is only replaced once there is one, so a running turn still looks
    // unfinished.
    const { data, ...others } = (await response.json()) as { data: { outcome?: string; type: string }[] & { outcome?: string } }
    return Response.json({
      ...others,
      data: id
        ? { ...data, outcome: data.outcome && (id === refused ? 'failed' : 'interrupted') }
        : data.filter(({ type }) => type !== 'assistant'),
    })
  })
  for (const id of [silent, refused, answered]) {
    const { id: promptId } = await say(id, 'Bake bread')
    await begin(id, { lastAccountedMessageID: promptId })
  }
  await eventually(() =>
    expect([goalOf(silent), goalOf(refused), goalOf(answered)]).toMatchObject([
      { status: 'blocked', turnsUsed: 0 },
      { status: 'blocked', turnsUsed: 0 },
      { status: 'blocked', turnsUsed: 3 },
    ]),
  )
  // The verdict would have been "done", so a single judgement of a broken turn could have
  // completed a goal. Repeated failures block it without asking the judge.
  expect(judged).toEqual([])
  vi.mocked(openCode.request).mockImplementation(ask)
})

test('a message that is longer than a goal may be is judged as a whole, or not yet', async () => {
  const [id, other] = [await newSession(), await newSession()]
  verdicts = ['done']
  const { openCode } = server.services
  const ask = vi.mocked(openCode.request).getMockImplementation()!
  let refusals = 0
  vi.mocked(openCode.request).mockImplementation(async (path, init) => {
    // Refuses just the first request for a single message after the goal exists. The judgement
    // must then be put off rather than made with the shortened objective.
    const isRefused = refusals === 0 && goalOf(id) && path.startsWith(`/api/session/${id}/message/`)
    if (!isRefused) return ask(path, init)
    refusals += 1
    return Response.json({}, { status: 503 })
  })
  // The text has 5 + 15,000 + 10 = 15,015 characters, of which the goal below carries the first
  // 8,000 and is marked as cut.
  const text = `Bake ${'very '.repeat(3_000)}good bread`
  const item = {
    content: text,
    text,
    sendConfig: { providerID: 'demonstration', modelID: 'instant' },
    goal: { objective: text.slice(0, 8_000), isCut: true, tokenBudget: null },
  }
  await fetch(`${server.address}/api/message-queue/sessions/${id}/items`, { method: 'POST', body: JSON.stringify({ directory, item }) })
  await eventually(() => expect(refusals).toBe(1))
  // The end of any session has all of them looked at.
  await say(other, 'Hello')
  await eventually(() => expect(goalOf(id)?.status).toBe('complete'))
  vi.mocked(openCode.request).mockImplementation(ask)
  // The fork has to find the whole message too, not just the session it was sent in.
  const fork = await forkOf(id)
  await setGoal(fork, { status: 'active' })
  await eventually(() => expect(judged).toHaveLength(2))
  for (const prompt of judged) expect(prompt).toContain(`The goal:\n${text}`)
})

test('what was meant for a goal that is gone changes nothing', async () => {
  const id = await newSession()
  await begin(id, {})
  const { sessions } = server.services
  const shown = goalOf(id)!.id
  const address = `${server.address}/api/morvalen/sessions/${id}`
  // Names the goal that the caller last saw. The server accepts the change only while the session
  // still has that goal.
  const resume = async () => {
    const body = JSON.stringify({ patch: { morvalen: { goal: { status: 'active' } } }, goalId: shown })
    return (await fetch(`${address}/metadata`, { method: 'POST', body })).status
  }
  expect(await resume()).toBe(200)
  await sessions.patchMetadata(id, { morvalen: { goal: null } })
  // A refused change must not leave a trace either: the metadata stays empty instead of gaining a
  // goal with nothing but a status.
  expect([await resume(), sessions.metadata(id)]).toEqual([409, {}])
  await begin(id, { id: 'newer' })
  const body = JSON.stringify({ objective: 'Bake '.repeat(500), goalId: shown })
  expect([await resume(), (await fetch(`${address}/goal-objective`, { method: 'PUT', body })).status]).toEqual([409, 409])
  // The late objective was refused as well, so nothing of it has been attached to the newer goal.
  expect([goalOf(id)?.id, sessions.goalObjective(id)]).toEqual(['newer', null])
})

test('a long objective is kept beside the session, and goes with its goal', async () => {
  const id = await newSession()
  const path = `${server.address}/api/morvalen/sessions/${id}/goal-objective`
  const objective = `Bake ${'very '.repeat(500)}good bread`
  const put = async (text: string) => (await fetch(path, { method: 'PUT', body: JSON.stringify({ objective: text }) })).json()
  // Only the long text is kept on its own; for the short one the reply says that nothing was
  // stored.
  expect([await put('Short'), await put(objective)]).toEqual([{ kept: false }, { kept: true }])
  await begin(id, { objective: '' })
  verdicts = ['done']
  await say(id, 'Bake')
  await eventually(() => expect(judged[0]).toContain(objective))
  expect(await (await fetch(path)).json()).toEqual({ objective })
  const fork = await forkOf(id)
  await server.services.sessions.patchMetadata(id, { morvalen: { goal: null } })
  expect((await fetch(path)).status).toBe(404)
  // Removing the goal deletes the text of its own session only. The fork has a copy that outlives
  // it.
  expect(await (await fetch(path.replace(id, fork))).json()).toEqual({ objective })
})
