/*
 * Runs a real agent on a temporary folder and checks over its HTTP routes how sessions treat
 * prompts, interrupts, permissions, reverts, forks, moves and damaged logs. `play` stands in for
 * the model: it gets each run, emits events through it and thereby fills the messages that the
 * tests read back. The usual path is `create`, `send`, `wait`, then `texts` or `record`. Tests
 * that restart close `agent` first and put the new one into the same variable, since the cleanup
 * closes whatever is there. The last test uses `SessionBook` directly.
 */
import type { FileDiffInfo, SessionInboxInfo, SessionInfo, SessionMessageInfo, SessionRevert } from '@opencode/client'
import { appendFile, mkdir, readFile, rename, rm, symlink, writeFile } from 'node:fs/promises'
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import type { RunningAgent } from '../agent'
import { EventHub } from '../events/event-hub'
import type { RunPlayer } from '../kernel'
import { call, echo, openTestAgent, temporaryFolder } from '../test-agent'
import { SessionBook } from './session-book'

/**
 * For `vi.waitFor`, whose default of one second may be too short on a busy machine.
 */
const patience = { timeout: 10_000 }
let folder: Awaited<ReturnType<typeof temporaryFolder>>
let project = ''
let agent: RunningAgent
let play: RunPlayer

// `play` is set back to `echo`, or a test would inherit the player of the one before it.
beforeEach(async () => {
  folder = await temporaryFolder()
  project = join(folder.path, 'project')
  await mkdir(project)
  play = echo
  agent = await open()
})
// The agent goes first, because it still writes into the folder while it closes.
afterEach(async () => {
  await agent.close()
  await folder.remove()
})

/**
 * The arrow function looks `play` up at every run, so a test can swap the player without a
 * restart. The data folder stays the same within a test: a second `open` reads what the first
 * agent left.
 */
const open = () => openTestAgent(join(folder.path, 'data'), (run) => play(run))
const create = (body: object = {}) => call<SessionInfo>(agent, 'POST', '/api/session', { location: { directory: project }, ...body })
const send = (id: string, text: string, more: object = {}) =>
  call<SessionInboxInfo>(agent, 'POST', `/api/session/${id}/prompt`, { text, ...more })
const wait = (id: string) => call(agent, 'POST', `/api/experimental/session/${id}/wait`)
const record = (id: string) => call<SessionInfo>(agent, 'GET', `/api/session/${id}`)
const messages = (id: string) => call<SessionMessageInfo[]>(agent, 'GET', `/api/session/${id}/message?order=asc`)
/**
 * Flattens the messages to one string each. Prompts stay as they are, answers begin with `> `, a
 * tool call becomes its name and status, and anything without a text shows its type. The idle
 * markers between turns are left out, so tests that need them ask `messages`.
 */
const texts = async (id: string) =>
  (await messages(id))
    .filter(({ type }) => type !== 'idle')
    .map((message) => {
      if (message.type !== 'assistant') return 'text' in message ? message.text : message.type
      return message.content.map((entry) => (entry.type === 'tool' ? `${entry.name}: ${entry.state.status}` : `> ${entry.text}`)).join(' ')
    })

test('a prompt is answered, names the session and adds up its usage', async () => {
  const { id } = await create()
  await send(id, 'explain this')
  await wait(id)
  expect(await texts(id)).toEqual(['explain this', '> explain this'])
  expect((await messages(id)).at(-1)).toMatchObject({ type: 'idle', outcome: 'succeeded' })
  expect(await record(id)).toMatchObject({ title: 'Explain this', outcome: 'succeeded', cost: 0.01, tokens: { input: 10, output: 5 } })
})

test('prompts sent at once are all answered, one turn at a time, and a repeated one counts once', async () => {
  let playing = 0
  play = async (run) => {
    // A second run that began during the pause would count to 2 and throw before it echoes, so its
    // answer would be missing below.
    expect(++playing).toBe(1)
    await pause(5)
    await echo(run)
    playing--
  }
  const { id } = await create()
  const numbers = Array.from({ length: 8 }, (_entry, index) => index)
  // Sixteen requests for eight ids: both of a pair are under way together, so the repetition can't
  // rely on the first having been answered.
  const sent = await Promise.all([...numbers, ...numbers].map((number) => send(id, `prompt ${number}`, { id: `msg_same${number}` })))
  await wait(id)
  expect(new Set(sent.map((item) => item.id)).size).toBe(8)
  // Requests sent together may arrive in any order, hence the sorting. `>` sorts before `p`, which
  // puts the answers first.
  expect((await texts(id)).toSorted()).toEqual([
    ...numbers.map((number) => `> prompt ${number}`),
    ...numbers.map((number) => `prompt ${number}`),
  ])
  // The same id with another text is a conflict and no repetition.
  await expect(send(id, 'something else', { id: 'msg_same1' })).rejects.toThrow('409 ConflictError')
})

test('steering reaches the running turn, a queued prompt waits for its end', async () => {
  const { id } = await create()
  play = async (run) => {
    await echo(run)
    // The player also runs for the queued prompt, which must get a plain echo and send nothing
    // further.
    if (run.input.text !== 'first') return
    await send(id, 'later', { delivery: 'queue' })
    await send(id, 'now', { delivery: 'steer' })
    // The step begins before the steering is taken. That is why its answer, `> read now`, stands
    // before the prompt `now` that it has read.
    const step = await run.startStep()
    const steered = await run.takeSteering()
    run.emit('session.text.started', { assistantMessageID: step.messageID, ordinal: 0 })
    run.emit('session.text.ended', { assistantMessageID: step.messageID, ordinal: 0, text: `read ${steered.map((input) => input.text)}` })
    await step.end({ finish: 'stop', cost: 0, tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } } })
  }
  await send(id, 'first')
  await wait(id)
  expect(await texts(id)).toEqual(['first', '> first', '> read now', 'now', 'later', '> later'])
})

test('what does not resume waits for the next prompt and is read with it', async () => {
  const { id } = await create()
  await call(agent, 'POST', `/api/session/${id}/synthetic`, { text: 'context', resume: false })
  // Nothing can be waited for when nothing should happen. The pause gives a run that was started
  // by mistake the time to show.
  await pause(20)
  expect((await record(id)).outcome).toBeUndefined()
  expect(await texts(id)).toEqual(['context'])
  await send(id, 'go')
  await wait(id)
  expect(await texts(id)).toEqual(['context', 'go', '> go'])
})

test('what was sent to steer a run goes on when that is stopped, with its context', async () => {
  const { id } = await create()
  play = async (run) => {
    // Swapped before anything else, so that the run after the interrupt is a plain echo and
    // doesn't hang here again.
    play = echo
    await call(agent, 'POST', `/api/session/${id}/synthetic`, { text: 'context', resume: false })
    await send(id, 'this instead')
    // Not awaited: the answer may wait for this very run to end, and the run ends only through the
    // abort below. The listener is added in the same tick, before the request can arrive.
    void call(agent, 'POST', `/api/session/${id}/interrupt?resume=true`)
    await new Promise((_resolve, reject) => run.signal.addEventListener('abort', () => reject(run.signal.reason)))
  }
  await send(id, 'first')
  await vi.waitFor(async () => expect(await texts(id)).toEqual(['first', 'context', 'this instead', '> this instead']), patience)
})

test('a report from the background takes no turn from the prompt that came before it', async () => {
  const { id } = await create()
  // Nothing wakes the session for a prompt that is still being written to disk either.
  await send(id, 'mine', { resume: false })
  // The report does wake the session, but the older prompt is taken first and each gets a turn of
  // its own.
  await call(agent, 'POST', `/api/session/${id}/synthetic`, { text: 'report' })
  await wait(id)
  expect(await texts(id)).toEqual(['mine', '> mine', 'report', '> report'])
})

test('an interrupt ends a run that waits for a permission and leaves nothing open', async () => {
  // Stops with a step, a text and a tool call all open. The text never gets its end event, so
  // `half a sen` must be kept from the delta alone.
  play = async (run) => {
    const { messageID } = await run.startStep()
    const call = { assistantMessageID: messageID, id: 'call' }
    run.emit('session.text.started', { assistantMessageID: messageID, ordinal: 0 })
    run.emit('session.text.delta', { assistantMessageID: messageID, ordinal: 0, delta: 'half a sen' })
    run.emit('session.tool.input.started', { ...call, name: 'shell' })
    run.emit('session.tool.called', { ...call, input: { command: 'ls' }, executed: false })
    await run.askPermission({ action: 'shell', resources: ['ls'] })
  }
  const { id } = await create()
  await send(id, 'list files')
  const pending = () => call<{ id: string }[]>(agent, 'GET', `/api/session/${id}/permission`)
  await vi.waitFor(async () => expect(await pending()).toHaveLength(1), patience)
  await send(id, 'parked', { delivery: 'queue' })
  expect(await call(agent, 'POST', `/api/session/${id}/interrupt`)).toEqual({ interrupted: true })

  // Checked without any waiting: once the interrupt has answered, the request is withdrawn and the
  // session is no longer active.
  expect(await pending()).toEqual([])
  expect(await call(agent, 'GET', '/api/session/active')).toEqual({})
  expect((await record(id)).outcome).toBe('interrupted')
  const answer = (await messages(id)).find((message) => message.type === 'assistant')
  expect(answer).toMatchObject({
    error: { type: 'aborted' },
    time: { completed: expect.any(Number) },
    content: [{ text: 'half a sen' }, { state: { status: 'error', error: { message: 'Interrupted' } } }],
  })
  play = echo
  await send(id, 'go on')
  await wait(id)
  // The interrupt came without `resume`, so the queued prompt stayed where it was. The next prompt
  // goes ahead of it although it was sent later.
  expect((await texts(id)).slice(-4)).toEqual(['go on', '> go on', 'parked', '> parked'])
})

test('"always" answers the same question for the whole project, also after a restart', async () => {
  const replies: string[] = []
  play = async (run) => {
    replies.push((await run.askPermission({ action: 'shell', resources: ['git status'], save: ['git *'] })).reply)
  }
  const [first, second] = [await create(), await create()]
  await Promise.all([send(first.id, 'a'), send(second.id, 'b')])
  const requests = () => call<{ id: string }[]>(agent, 'GET', `/api/permission/request?location[directory]=${encodeURIComponent(project)}`)
  // Both questions must be open before the reply. Otherwise the second would meet a rule that
  // already exists, instead of being answered along with the first.
  await vi.waitFor(async () => expect(await requests()).toHaveLength(2), patience)
  const [request] = await call<{ id: string }[]>(agent, 'GET', `/api/session/${first.id}/permission`)
  await call(agent, 'POST', `/api/session/${first.id}/permission/${request?.id}/reply`, { decision: 'always' })
  await Promise.all([wait(first.id), wait(second.id)])
  await agent.close()
  agent = await open()
  await send(first.id, 'c')
  await wait(first.id)
  // The first two come from the one reply given by hand, the third from the rule `git *` that
  // outlived the restart.
  expect(replies).toEqual(['always', 'always', 'rule'])
})

/**
 * A player whose turn changes a file. The write has to lie between the step's start and its end,
 * because a turn's diff compares the snapshots taken at these two points.
 */
const writing =
  (content: string): RunPlayer =>
  async (run) => {
    const { messageID, end } = await run.startStep()
    const call = { assistantMessageID: messageID, id: 'call' }
    run.emit('session.tool.input.started', { ...call, name: 'write' })
    await writeFile(join(project, 'note.txt'), content)
    run.emit('session.tool.success', { ...call, content: [{ type: 'text', text: 'Written' }], executed: false })
    await end({ finish: 'stop', cost: 0, tokens: { input: 0, output: 0, reasoning: 0, cache: { read: 0, write: 0 } } })
  }

test('a revert puts the files back, clearing it brings them again, a new prompt makes it final', async () => {
  const note = join(project, 'note.txt')
  const { id } = await create()
  const prompts: string[] = []
  for (const text of ['one', 'two']) {
    play = writing(text)
    prompts.push((await send(id, text)).id)
    await wait(id)
  }
  // Made outside of any turn, so no revert may touch it.
  await writeFile(join(project, 'mine.txt'), 'mine')
  const stage = (messageID: string | undefined) =>
    call<SessionRevert>(agent, 'POST', `/api/session/${id}/revert/stage`, { messageID, files: true })

  expect((await stage(prompts[1])).files).toMatchObject([{ file: 'note.txt', status: 'modified' }])
  expect(await readFile(note, 'utf8')).toBe('one')
  // Moves the revert further back without clearing it first. Before the first prompt there was no
  // note, so the file goes away.
  await stage(prompts[0])
  expect(existsSync(note)).toBe(false)
  // Clearing returns to the state before the first staging, `two`, and not to the `one` that was
  // staged in between.
  await call(agent, 'DELETE', `/api/session/${id}/revert`)
  expect(await readFile(note, 'utf8')).toBe('two')
  expect((await record(id)).revert).toBeUndefined()

  await stage(prompts[1])
  play = echo
  await send(id, 'three')
  await wait(id)
  // The second prompt and its answer are gone for good, and the file keeps the content of the
  // first turn.
  expect(await texts(id)).toEqual(['one', 'write: completed', 'three', '> three'])
  expect(await readFile(note, 'utf8')).toBe('one')
  expect(await readFile(join(project, 'mine.txt'), 'utf8')).toBe('mine')
})

test('a turn tells what it has changed, and later ones what came on top', async () => {
  const { id } = await create()
  const prompts: string[] = []
  for (const text of ['one\n', 'one\ntwo\n', 'three\n']) {
    play = writing(text)
    prompts.push((await send(id, text)).id)
    await wait(id)
  }
  const diff = async (query: Record<string, string> = {}) => {
    const files = await call<FileDiffInfo[]>(agent, 'GET', `/api/session/${id}/diff?${new URLSearchParams(query)}`)
    // Drops the patch's head up to and including the hunk line, leaving just the changed and
    // surrounding lines.
    return files.map(({ file, status, patch }) => [file, status, patch.replace(/^[\s\S]*@@[^\n]*\n/, '')])
  }
  const [first = '', second = ''] = prompts
  expect(await diff()).toEqual([['note.txt', 'modified', '-one\n-two\n+three\n']])
  // Without `to` the range is the turn of `from` alone. With no context the unchanged line `one`
  // is missing from the patch.
  expect(await diff({ from: second, context: '0' })).toEqual([['note.txt', 'modified', '+two\n']])
  expect(await diff({ from: first, to: second })).toEqual([['note.txt', 'added', '+one\n+two\n']])
  await expect(diff({ from: second, to: first })).rejects.toThrow('400')
  await expect(diff({ from: 'msg_gone' })).rejects.toThrow('404 MessageNotFoundError')
})

test('a fork keeps what it copied when its source goes', async () => {
  const { id } = await create()
  for (const text of ['one', 'two']) {
    await send(id, text)
    await wait(id)
  }
  const [, second] = (await messages(id)).filter(({ type }) => type === 'user')
  const fork = await call<SessionInfo>(agent, 'POST', `/api/session/${id}/fork`, { before: second?.id })
  await call(agent, 'DELETE', `/api/session/${id}`)
  await agent.close()
  // After the restart the fork can only come from its own log, as that of its source is deleted.
  agent = await open()
  await expect(record(id)).rejects.toThrow('404 SessionNotFoundError')
  expect(await texts(fork.id)).toEqual(['one', '> one'])
  // The copied turn did cost something, but that counts for the source: a fork begins at 0.
  expect(await record(fork.id)).toMatchObject({ title: 'One (fork)', cost: 0, fork: { sessionID: id } })
})

test('a move takes effect between two steps, and its answer waits for it', async () => {
  const other = join(folder.path, 'other')
  await mkdir(other)
  const { id } = await create()
  const seen: string[] = []
  let moved: Promise<SessionInfo> | undefined
  play = async (run) => {
    // Not awaited, since the move waits for this run to reach the gap between two steps. The
    // record is read right after the answer, which shows that the answer came no earlier than the
    // change.
    moved = call(agent, 'POST', `/api/session/${id}/move`, { directory: other }).then(() => record(id))
    // The move must be in the inbox before `takeSteering`, or that call would find nothing to
    // deliver.
    await vi.waitFor(async () => expect(await call(agent, 'GET', `/api/session/${id}/inbox`)).toHaveLength(1), patience)
    seen.push(run.directory)
    await run.takeSteering()
    seen.push(run.directory)
  }
  await send(id, 'go')
  await wait(id)
  expect(seen).toEqual([project, other])
  expect((await moved)?.location.directory).toBe(other)
  await expect(call(agent, 'POST', `/api/session/${id}/move`, { directory: join(other, 'missing') })).rejects.toThrow('400')
})

test('a log that was cut off in the middle of a line is read up to there and goes on', async () => {
  const { id } = await create()
  await send(id, 'one')
  await wait(id)
  await agent.close()
  // Half a line without a line break. If it stayed, the next event would be glued to it and both
  // would be unreadable.
  await appendFile(join(folder.path, 'data', 'sessions', `${id}.jsonl`), '{"id":"evt_torn","type":"session.ren')
  agent = await open()
  await send(id, 'two')
  await wait(id)
  await agent.close()
  // Without the index the session has to be found and rebuilt from its log.
  await rm(join(folder.path, 'data', 'sessions', 'index.jsonl'))
  agent = await open()
  expect(await texts(id)).toEqual(['one', '> one', 'two', '> two'])
})

test.runIf(existsSync('/dev/full'))(
  'a prompt that the disk has no room for is refused and never runs; sent again it runs once',
  async () => {
    const { id } = await create()
    const log = join(folder.path, 'data', 'sessions', `${id}.jsonl`)
    await rename(log, `${log}.kept`)
    // Every write to `/dev/full` fails for lack of space, which is how a full disk is played. The
    // real log waits under another name.
    await symlink('/dev/full', log)
    const asked: string[] = []
    play = async (run) => {
      asked.push(run.input.text)
      await echo(run)
    }
    // Both requests carry the same id, and both senders must learn of the failure.
    const refused = await Promise.allSettled([1, 2].map(() => send(id, 'go', { id: 'msg_1' })))
    expect(refused.map((answer) => answer.status === 'rejected' && answer.reason.message)).toEqual(
      Array(2).fill('503 ServiceUnavailableError'),
    )
    await wait(id)
    expect([asked, await texts(id)]).toEqual([[], []])

    await rename(`${log}.kept`, log)
    // The refused id must not count as taken: the prompt is accepted now and runs once.
    await send(id, 'go', { id: 'msg_1' })
    await wait(id)
    await agent.close()
    agent = await open()
    expect([asked, await texts(id)]).toEqual([['go'], ['go', '> go']])
  },
)

test('a damaged line costs no more than what it said, also when it is the first one', async () => {
  const { id } = await create({ title: 'Kept' })
  await send(id, 'one')
  await wait(id)
  await agent.close()
  const log = join(folder.path, 'data', 'sessions', `${id}.jsonl`)
  const [, ...lines] = (await readFile(log, 'utf8')).split('\n')
  // The line of the session's creation makes way for four bad ones. The last is an event that
  // claims number 0 but has no data: `take` throws on it after moving on to number 1, where the
  // intact lines continue.
  await writeFile(log, ['\0\0{"id":', 'null', '7', '{"durable":{"seq":0},"type":"session.usage.recorded"}', ...lines].join('\n'))
  for (const index of ['kept', 'lost']) {
    if (index === 'lost') await rm(join(folder.path, 'data', 'sessions', 'index.jsonl'))
    else await appendFile(join(folder.path, 'data', 'sessions', 'index.jsonl'), 'null\n{}\n')
    agent = await open()
    expect(await texts(id)).toEqual(['one', '> one'])
    // The title stood only in the lost first line. It survives as long as the index knows it,
    // while the folder and the cost can be had from the remaining events.
    expect(await record(id)).toMatchObject({ location: { directory: project }, cost: 0.01, ...(index === 'kept' && { title: 'Kept' }) })
    await agent.close()
  }
  // The cleanup needs an open agent to close.
  agent = await open()
})

test('the index grows with the sessions, not with what happens in them', async () => {
  const sessions = join(folder.path, 'other')
  const { book } = await SessionBook.open(sessions, new EventHub())
  const location = { directory: project }
  const session = book.create('session.created', { sessionID: 'ses_1', projectID: 'p', location, slug: 's', version: '1' })
  // The file ends with a line break, so the split yields one empty piece too many.
  const countLines = async () => (await readFile(join(sessions, 'index.jsonl'), 'utf8')).split('\n').length - 1
  /** Each time it is closed, the index is brought up to date. */
  const rename = async (times: number) => {
    for (let count = 1; count <= times; count += 1) {
      session.emit('session.renamed', { title: String(count) })
      await book.close()
    }
  }
  await rename(150)
  // One line for each of the 150 closings would exceed this, so the index must have been rewritten
  // more briefly along the way.
  expect(await countLines()).toBeLessThan(110)
  // From here on an execution is open. After one closing has noted that, twenty more renames must
  // not add a line.
  session.emit('session.execution.started', {})
  await rename(1)
  const before = await countLines()
  await rename(20)
  expect(await countLines()).toBe(before)
  // The newest title is found all the same, although the index did not grow.
  expect((await SessionBook.open(sessions, new EventHub())).book.record('ses_1')).toMatchObject({ title: '20' })
})
