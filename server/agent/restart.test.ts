/*
 * Checks what an agent makes of the files it finds at start: those of a killed process, those in
 * an older shape, and thousands of session logs. The first two tests run a program in a child
 * process, because they are about how a process ends. The others write the files by hand before
 * they open an agent on the folder. Each test has a temporary folder of its own.
 */
import type { SessionInfo, SessionMessageInfo, SessionMessagesResponse } from '@opencode/client'
import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdirSync, writeFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath, pathToFileURL } from 'node:url'
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { findAnswerFault } from '../opencode/test-published/published-calls'
import { ascendingId, newSessionId } from './ids'
import { call, openTestAgent, temporaryFolder } from './test-agent'

let folder: Awaited<ReturnType<typeof temporaryFolder>>
beforeEach(async () => {
  folder = await temporaryFolder()
})
afterEach(async () => {
  // Children go before the folder does, so that none is left writing in it. `splice` also empties
  // the list for the next test.
  for (const child of children.splice(0)) child.kill('SIGKILL')
  await folder.remove()
})
const children: ChildProcess[] = []
/**
 * For `vi.waitFor`, which tries a check again until it passes or this time is over.
 */
const patience = { timeout: 15_000 }

/**
 * Runs a TypeScript file next to this one in a Node process and resolves once it has printed its
 * first line, which has to be JSON with the port.
 */
async function startProcess(file: string, args: string[], env: Record<string, string> = {}): Promise<{ child: ChildProcess; url: string }> {
  // `--import` takes a URL, and resolving from here finds the loader whatever folder the tests are
  // started in.
  const loader = pathToFileURL(createRequire(import.meta.url).resolve('tsx')).href
  const child = spawn(process.execPath, ['--import', loader, fileURLToPath(new URL(file, import.meta.url)), ...args], {
    env: { ...process.env, ...env },
    stdio: ['pipe', 'pipe', 'inherit'],
  })
  // Noted before the wait below, so that a child that never prints its line is killed as well.
  children.push(child)
  const [line] = (await once(createInterface({ input: child.stdout }), 'line')) as [string]
  return { child, url: `http://127.0.0.1:${(JSON.parse(line) as { port: number }).port}` }
}

test('after kill -9 everything confirmed is there, and nothing is left at work', async () => {
  const { child, url } = await startProcess('test-process.ts', [folder.path])
  const { id } = await call<SessionInfo>({ url }, 'POST', '/api/session', { location: { directory: folder.path } })
  await call({ url }, 'POST', `/api/session/${id}/prompt`, { text: 'begin' })
  // The kill has to hit a run at work, so this waits until the newest message holds a part that is
  // still running.
  await vi.waitFor(async () => {
    const [newest] = await call<SessionMessageInfo[]>({ url }, 'GET', `/api/session/${id}/message`)
    expect(newest).toMatchObject({ content: [{ state: { status: 'running' } }] })
  }, patience)

  const confirmed: string[] = []
  // Ends only when a call fails, which the kill brings about. An id gets into `confirmed` only
  // after the server has answered with it.
  const keepSending = async () => {
    for (;;)
      confirmed.push((await call<{ id: string }>({ url }, 'POST', `/api/session/${id}/prompt`, { text: 'more', delivery: 'queue' })).id)
  }
  // Three loops at once make it likely that the kill falls into the middle of a write.
  // `allSettled` takes up their failures, which would otherwise count as unhandled rejections.
  const sending = Promise.allSettled([keepSending(), keepSending(), keepSending()])
  await vi.waitFor(() => expect(confirmed.length).toBeGreaterThan(15), patience)
  // SIGKILL cannot be caught: the process gets no chance to finish or close anything.
  child.kill('SIGKILL')
  await sending

  const agent = await openTestAgent(folder.path)
  expect(await call(agent, 'GET', '/api/session/active')).toEqual({})
  expect(await call(agent, 'GET', `/api/session/${id}`)).toMatchObject({ outcome: 'interrupted' })
  const messages = await call<SessionMessageInfo[]>(agent, 'GET', `/api/session/${id}/message?order=asc&limit=200`)
  // The first message is the prompt, the second the answer that was cut off. It has to be
  // completed, and its running part has to have become an error.
  expect(messages[1]).toMatchObject({ time: { completed: expect.any(Number) }, content: [{ state: { status: 'error' } }] })
  const inbox = await call<{ id: string }[]>(agent, 'GET', `/api/session/${id}/inbox`)
  // The inbox may hold more than `confirmed`: a prompt can have been stored without its answer
  // getting back before the kill.
  expect(inbox.map((item) => item.id)).toEqual(expect.arrayContaining(confirmed))
  await agent.close()
})

test('the program says where it listens and ends with the one that started it', async () => {
  const { child, url } = await startProcess('main.ts', [], {
    MORVALEN_AGENT_DATA: folder.path,
    MORVALEN_AGENT_SECRET: 'secret',
    MORVALEN_AGENT_PARENT: '1',
  })
  const status = async (password: string) =>
    (await fetch(`${url}/api/info`, { headers: { authorization: `Basic ${btoa(`opencode:${password}`)}` } })).status
  expect([await status('secret'), await status('guess')]).toEqual([200, 401])
  // Listens before the input is closed, so that the exit cannot be missed.
  const ended = once(child, 'exit')
  // With MORVALEN_AGENT_PARENT at '1' the program takes the end of its input for the end of its
  // parent.
  child.stdin?.end()
  // Exit code 0 and no signal: the process ended by itself.
  expect(await ended).toEqual([0, null])
})

test('what an agent of before 2.3.0 has kept is still there', async () => {
  const sessionID = 'ses_old'
  const [location, model] = [{ directory: folder.path }, { providerID: 'p', id: 'm' }]
  const usage = { cost: 0, tokens: { input: 1, output: 1, reasoning: 0, cache: { read: 0, write: 0 } } }
  const step = { assistantMessageID: 'msg_2' }
  // One short session: a prompt, its answer and a compaction. An event's position becomes its
  // `seq`, its id and its time, so the delivery at position 3 was created at 1003.
  const events = [
    ['session.created', { projectID: 'project', location, slug: 's', version: '2.0.0' }],
    ['session.inbox.enqueued', { inboxID: 'msg_1', item: { type: 'user', payload: { text: 'Hello' }, delivery: 'steer' } }],
    ['session.execution.started', {}],
    ['session.inbox.delivered', { inboxID: 'msg_1' }],
    ['session.step.started', { ...step, agent: 'build', model }],
    ['session.step.ended', { ...step, finish: 'stop', ...usage }],
    ['session.compaction.started', { reason: 'manual', recent: 'Hello', inputID: 'msg_3' }],
    ['session.compaction.ended', { reason: 'manual', text: 'A greeting', recent: 'Hello' }],
    ['session.execution.succeeded', {}],
  ] as const
  const lines = events.map(([type, data], seq) =>
    JSON.stringify({
      id: `evt_${seq}`,
      created: 1_000 + seq,
      type,
      durable: { aggregateID: sessionID, seq, version: 1 },
      data: { sessionID, ...data },
    }),
  )
  mkdirSync(join(folder.path, 'sessions'))
  writeFileSync(join(folder.path, 'sessions', `${sessionID}.jsonl`), lines.join('\n') + '\n')
  const time = { created: 1, updated: 2 }
  writeFileSync(join(folder.path, 'projects.json'), JSON.stringify([{ id: 'project', canonical: folder.path, time, sandboxes: [] }]))
  // Has no `time`, which the permission desk fills in with zeros when it reads the file.
  const saved = { id: 'psv_1', projectID: 'project', action: 'shell', resource: 'ls' }
  writeFileSync(join(folder.path, 'permissions.json'), JSON.stringify([saved]))

  const agent = await openTestAgent(folder.path)
  for (const path of ['/api/project', '/api/permission/saved', `/api/session/${sessionID}`, `/api/session/${sessionID}/message`]) {
    const url = new URL(path, agent.url)
    const answer: unknown = await (await fetch(url)).json()
    // The path stands on both sides so that a failure shows which call it was.
    expect([path, findAnswerFault({ method: 'GET', url }, answer)]).toEqual([path, undefined])
  }
  const messages = await call<SessionMessageInfo[]>(agent, 'GET', `/api/session/${sessionID}/message?order=asc`)
  // Each time leads back to one event: the user's message to its delivery (1003) and not to its
  // entry in the inbox (1001), the answer to the start of its step, the compaction to its start,
  // and 'idle' to the end of the execution.
  expect(messages.map(({ type, time }) => [type, time.created])).toEqual([
    ['user', 1_003],
    ['assistant', 1_004],
    ['compaction', 1_006],
    ['idle', 1_008],
  ])
  const log = await (await fetch(`${agent.url}/api/experimental/session/${sessionID}/log`)).text()
  // None of the events written above has a `started` field, so the agent itself has to supply the
  // step's start when it gives out the log.
  expect(log).toContain('"started":1004')
  await agent.close()
})

test('thousands of sessions cost little time at start, and a long one opens quickly', async () => {
  const sessions = join(folder.path, 'sessions')
  mkdirSync(sessions)
  const location = { directory: folder.path }
  const line = (sessionID: string, seq: number, type: string, data: object, id = ascendingId('evt')) =>
    JSON.stringify({ id, created: Date.now(), type, durable: { aggregateID: sessionID, seq, version: 1 }, data: { sessionID, ...data } }) +
    '\n'
  const created = { projectID: 'p', location, slug: 's', version: '1' }
  const writeSession = (id: string, more: string[] = []) =>
    writeFileSync(join(sessions, `${id}.jsonl`), line(id, 0, 'session.created', created) + more.join(''))

  const long = newSessionId()
  // Each of the 1,000 rounds is a prompt and its answer in six events, which makes 6,000 lines and
  // 2,000 messages.
  const events = Array.from({ length: 1_000 }, (_entry, index) => {
    const [inboxID, assistantMessageID] = [ascendingId('msg'), ascendingId('msg')]
    const text = `Message ${index}. ${'Some words that say nothing. '.repeat(8)}`
    const at = { assistantMessageID, ordinal: 0 }
    const usage = { cost: 0, tokens: { input: 1, output: 1, reasoning: 0, cache: { read: 0, write: 0 } } }
    return [
      ['session.inbox.enqueued', { inboxID, item: { type: 'user', payload: { text }, delivery: 'steer' } }],
      ['session.inbox.delivered', { inboxID }],
      ['session.step.started', { assistantMessageID, agent: 'build', model: { providerID: 'p', id: 'm' } }],
      ['session.text.started', at],
      ['session.text.ended', { ...at, text }],
      ['session.step.ended', { assistantMessageID, finish: 'stop', ...usage }],
    ] as const
  }).flat()
  writeSession(
    long,
    events.map(([type, data], index) => line(long, index + 1, type, data)),
  )
  for (let index = 0; index < 2_000; index++) writeSession(newSessionId())
  // The first start on these files is not timed; the limit below is for the starts after it.
  await (await openTestAgent(folder.path)).close()

  // Other tests run beside this one: it counts what the agent can do, not how busy the machine is. Of threads that work side by
  // side only the time that passes counts.
  const time = async <Result>(work: () => Promise<Result>): Promise<[Result, number]> => {
    // `cpuUsage` counts microseconds, hence the division below. A wait of 300 ms that used 120,000
    // and 30,000 microseconds counts as 150 ms; if threads together used 400 ms in that time, it
    // counts as 300.
    const [start, used] = [performance.now(), process.cpuUsage()]
    const result = await work()
    const { user, system } = process.cpuUsage(used)
    return [result, Math.min(performance.now() - start, (user + system) / 1_000)]
  }
  // One start within the limit is enough; a slow attempt is repeated with a newly opened agent.
  await vi.waitFor(async () => {
    const [opened, duration] = await time(() => openTestAgent(folder.path))
    await opened.close()
    expect(duration).toBeLessThan(500)
  }, patience)

  const agent = await openTestAgent(folder.path)
  // All pages, as a window reads them.
  const list = async () => {
    // A set, so that a message that came on two pages could not hide one that is missing.
    const ids = new Set<string>()
    // The first request has no cursor; each later one carries the cursor of the page before, until
    // a page names no next one.
    for (let cursor = ''; ;) {
      const answer = await fetch(`${agent.url}/api/session/${long}/message?limit=200${cursor}`)
      const page = (await answer.json()) as SessionMessagesResponse
      for (const message of page.data) ids.add(message.id)
      if (!page.cursor.next) return ids
      cursor = `&cursor=${page.cursor.next}`
    }
  }
  // A user's message and an answer for each round. This untimed reading comes before the timed
  // ones.
  expect((await list()).size).toBe(2_000)
  await vi.waitFor(async () => expect((await time(list))[1]).toBeLessThan(50), patience)
  await agent.close()
})
