/*
 * Runs a TerminalBook against real bash processes in a temporary folder and checks what windows
 * see of them and which processes are left. Windows are played by the followers that look makes:
 * they gather what the session tells them and report output as read, so a test types, waits for a
 * text to show up and then asserts. Apart from the last test, which closes a book of its own, the
 * tests share one book and one folder, so terminals of earlier tests may still run during later
 * ones. At the end the book is closed before the folder under its shells is removed.
 */
import { spawnSync } from 'node:child_process'
import { mkdirSync, mkdtempSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, expect, it, vi } from 'vitest'
import type { TerminalMessage } from '../../src/contract/terminal'
import type { Follower, TerminalSession } from './terminal-session'
import { TerminalBook } from './terminals'

const folder = mkdtempSync(join(tmpdir(), 'morvalen-terminals-'))
/**
 * Without findSpaces the book starts each terminal as a process of this machine.
 */
const services = { notices: { publish: () => {} } }
// What a user's own shell does at its start may take long, and ended in its midst it may leave the next one waiting.
vi.stubEnv('HOME', folder)
const terminals = new TerminalBook(services)
const size = { cols: 80, rows: 24 }
/**
 * The book returns the session it has for a known id, so each request needs a new one:
 * terminal00000001, then terminal00000002.
 */
let made = 0
/** What every window sends. */
const request = () => ({ id: `terminal${String((made += 1)).padStart(8, '0')}`, cwd: folder, shell: 'bash', ...size })

afterAll(async () => {
  await terminals.closeAll()
  rmSync(folder, { recursive: true, force: true })
})

/** A window that shows the terminal, or only reads along. */
function look(session: TerminalSession, isUnseen = false) {
  const messages: TerminalMessage[] = []
  const follower: Follower = {
    tell(message) {
      messages.push(message)
      // Reports the output as read, like a window's read request, but in a later turn, when tell
      // has returned.
      if (message.t === 'output') setTimeout(() => session.read(follower, message.d.length))
    },
    unread: 0,
    isUnseen,
    leaveBehind: () => {},
  }
  session.follow(follower)
  const read = () =>
    messages.map((message) => (message.t === 'snapshot' ? message.history : message.t === 'output' ? message.d : '')).join('')
  return {
    messages,
    read,
    type: (text: string) => session.write(follower, text, size),
    // Searches everything received so far, so text that came earlier matches at once. A string is
    // looked for literally, with no pattern characters in it.
    see: (text: string | RegExp) => vi.waitFor(() => expect(read()).toMatch(text), patient),
    leave: () => session.leave(follower),
  }
}

/** Where nobody collects them, ended processes stay in the list as dead ones. */
const isAlive = (pid: number) => /^[^Z]/.test(spawnSync('ps', ['-o', 'stat=', '-p', String(pid)], { encoding: 'utf8' }).stdout)

// Longer than a single patient wait, so a wait that fails can report its own expectation before
// the test is cut off.
vi.setConfig({ testTimeout: 30_000 })
const patient = { timeout: 10_000 }

it('shows each window everything once, whenever it comes', async () => {
  const session = await terminals.create(request())
  const first = look(session)
  // The terminal echoes what is typed, so the awaited text must differ from the command: the echo
  // has $((6*7))-a, and only the result reads 42-a.
  first.type('echo $((6*7))-a\r')
  await first.see('42-a')
  const second = look(session)
  second.type('echo $((6*7))-b\r')
  await second.see('42-b')
  expect(second.read()).toBe(first.read())
  const numbers = first.messages.map((message) => ('q' in message ? message.q : 0))
  // Without gaps or repeats: if the first number is 5, then 6 and 7 must follow. A later message
  // without q counts as 0 and fails here too.
  expect(numbers.slice(1)).toEqual(numbers.slice(1).map((_q, index) => numbers[0]! + index + 1))
})

it('lets the whole screen scroll again when another window changes its size', async () => {
  const session = await terminals.create(request())
  const window = look(session)
  // String.raw leaves \e to the shell's printf, so the echoed command holds no real escape
  // character. The split below therefore cuts only at the printed sequence, which limits scrolling
  // to rows 1 to 5; the bare \x1b[r expected after it lifts that limit.
  window.type(String.raw`printf '\e[1;5r'; echo $((6*7))-part` + '\r')
  await window.see('42-part')
  session.resize(100, 30)
  await vi.waitFor(() => expect(window.read().split('\x1b[1;5r').at(-1)).toContain('\x1b[r'), patient)
})

it('passes on one answer when two windows give one', async () => {
  const session = await terminals.create(request())
  const [first, second] = [look(session), look(session)]
  // With echo off, only cat shows what arrives, and -v turns the escape character into a visible
  // ^[.
  first.type('stty -echo; cat -v\r')
  await vi.waitFor(() => expect(session.listCommands()).toEqual(['cat']), patient)
  first.type('\x1b[?62c')
  second.type('\x1b[?62c')
  // cat gets its input line by line, so the answers appear only with this Enter, just before the
  // word end. Had both been passed on, the line would hold two matches.
  first.type('end\r')
  await first.see('end')
  expect(first.read().match(/\^\[\[\?62c/g)).toHaveLength(1)
})

it('has a program answered by the window that shows it, not by one that only reads along', async () => {
  const action = { id: 'ask', name: 'Ask', command: String.raw`printf 'ready\033[c'; cat -v` }
  const session = await terminals.create({ ...request(), action })
  await look(session, true).see('ready')
  expect(session.listCommands()).toEqual(['Ask'])
  const window = look(session)
  expect(window.read()).toContain('\x1b[c')
  window.type('\x1b[?62c')
  await window.see('^[[?62c')
})

it('leaves no process behind', async () => {
  const session = await terminals.create(request())
  const window = look(session)
  // An ignored HUP is inherited by sleep 300, so hanging up alone leaves that one running. sleep
  // 302 keeps the foreground busy. The echoed command still reads $(jobs -p), so digits after
  // pids: come only from the result.
  window.type('(trap "" HUP; sleep 300) & sleep 301 & echo pids: $(jobs -p); sleep 302\r')
  await window.see(/pids: \d+ \d+/)
  const pids = /pids: (\d+) (\d+)/.exec(window.read())!.slice(1).map(Number)
  await vi.waitFor(() => expect(session.listCommands()).toContain('sleep'), patient)
  expect(pids.every(isAlive)).toBe(true)
  await terminals.close(session.id)
  await vi.waitFor(() => expect(pids.some(isAlive)).toBe(false), patient)
  expect(terminals.list()).not.toContain(session)
})

it('lets a flooding program be interrupted at once', async () => {
  const session = await terminals.create(request())
  const window = look(session)
  window.type('yes\r')
  await window.see('y\r\ny\r\n')
  window.type('\u0003')
  window.type('echo $((6*7))-done\r')
  await vi.waitFor(() => expect(session.listCommands()).toEqual([]), patient)
  await window.see('42-done')
  // yes would print without end, so this bound fails if much more of the flood still comes through
  // after the interrupt.
  expect(window.read().length).toBeLessThan(4_000_000)
})

it('runs an action once, however many windows start it, and keeps how it ended', async () => {
  const action = { id: 'build', name: 'Build', command: 'sleep 0.2; echo built; exit 3' }
  // The two requests have different ids but the same folder and action, which make up the key in
  // #starting, so the second gets the first one's promise. The sleep keeps the action running for
  // the third call, which finds it in the list.
  const [one, other] = await Promise.all([terminals.create({ ...request(), action }), terminals.create({ ...request(), action })])
  expect(other).toBe(one)
  expect(await terminals.create({ ...request(), action })).toBe(one)
  await one.ended
  expect(terminals.list(folder).find(({ id }) => id === one.id)?.info).toMatchObject({
    status: 'exited',
    exitCode: 3,
    action: { id: 'build', name: 'Build' },
  })
  expect(look(one).read()).toContain('built')
})

it('knows a program that crashed from one that somebody has stopped', async () => {
  const action = (id: string, command: string) => ({ ...request(), action: { id, name: id, command } })
  // The shell kills itself, so neither stop nor a key press is involved.
  const crashed = await terminals.create(action('crash', 'kill -SEGV $$'))
  const [stopped, interrupted] = [
    await terminals.create(action('stop', 'sleep 300')),
    await terminals.create(action('interrupt', 'sleep 300')),
  ]
  const window = look(interrupted)
  // A shell that is still starting hears nothing of the first ones.
  const keys = setInterval(() => window.type('\u0003'), 200)
  await Promise.all([crashed.ended, stopped.stop(), interrupted.ended]).finally(() => clearInterval(keys))
  expect(crashed.info).toMatchObject({ signal: 'SIGSEGV', isStopped: false })
  expect([stopped.info.isStopped, interrupted.info.isStopped]).toEqual([true, true])
})

it('closes all that runs below a folder, whatever else ends meanwhile', async () => {
  const worktree = join(folder, 'worktree')
  mkdirSync(worktree)
  const beside = await terminals.create(request())
  const inside = await terminals.create({ ...request(), cwd: worktree })
  const closed = terminals.closeBelow(worktree)
  // closeBelow has taken its list by now and is still resolving folders. A terminal that leaves
  // the book at this moment must not shift which folder belongs to which session.
  void terminals.close(beside.id)
  await closed
  expect(terminals.find(inside.id)).toBeUndefined()
})

it('gives a stopped action time to finish', async () => {
  const action = {
    id: 'database',
    name: 'Database',
    command: 'trap "exit 1" TERM; trap "sleep 1.5; echo saved; exit 0" INT; echo ready; while true; do sleep 0.05; done',
  }
  // Only the INT trap prints saved, and only after 1.5 seconds; TERM exits at once. So stop has to
  // begin with INT and wait longer than that. Bash runs a trap when the foreground command is
  // done, hence the short sleeps in the loop.
  const session = await terminals.create({ ...request(), action })
  const window = look(session)
  await window.see('ready')
  await session.stop()
  expect(window.read()).toContain('saved')
})

it('keeps the last lines of a long output that no window reads', async () => {
  const lengths = Array.from({ length: 6 }, (_, index) => 94_000 + index * 1_000)
  const histories = await Promise.all(
    lengths.map(async (length) => {
      const action = { id: `count-${length}`, name: 'Count', command: `seq ${length}; echo the end` }
      const session = await terminals.create({ ...request(), action })
      // Never reports anything as read, and leaves the session when told that it is behind. The
      // later look then depends on the snapshot alone.
      const asleep: Follower = { tell: () => {}, unread: 0, leaveBehind: () => session.leave(asleep) }
      session.follow(asleep)
      await session.ended
      return look(session).read()
    }),
  )
  // For 94000 the last 20 characters are 99, 94000 and the end, each with its line break. Each
  // length prints 7,000 characters more than the one before, so the outputs end at different
  // points.
  expect(histories.map((history) => history.slice(-20))).toEqual(
    lengths.map((length) => `${length - 1}\r\n${length}\r\nthe end\r\n`.slice(-20)),
  )
})

it('ends with the server what was closed just before and still takes its time', async () => {
  const book = new TerminalBook(services)
  const action = { id: 'stubborn', name: 'Stubborn', command: 'trap "" INT TERM HUP; echo pid: $$; while true; do sleep 0.05; done' }
  const session = await book.create({ ...request(), action })
  const window = look(session)
  await window.see(/pid: \d+/)
  const pid = Number(/pid: (\d+)/.exec(window.read())![1])
  // Moves the session to #ending in the same turn, where it waits for a command that ignores INT,
  // TERM and HUP. closeAll has to reach it there and close it without waiting for that stop.
  void book.close(session.id)
  await book.closeAll()
  await vi.waitFor(() => expect(isAlive(pid)).toBe(false), { timeout: 1_000 })
})
