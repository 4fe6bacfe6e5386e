import { constants, homedir } from 'node:os'
import { setTimeout as wait } from 'node:timers/promises'
import { spawn, type IPty } from '@lydell/node-pty'
import { spaceIdOfDirectory } from '../../src/contract/space-folders'
import { notEnded, type TerminalEnd, type TerminalInfo, type TerminalMessage } from '../../src/contract/terminal'
import { OutputFlow, type Reader } from './output-flow'
import { readToTheEnd } from './read-to-the-end'
import { isRunning, listSessionProcesses, signalProcess } from './session-processes'
import { TerminalHistory } from './terminal-history'
import { isAnswer, withoutQuestions } from './terminal-questions'
import { noteTerminal } from './terminal-traces'

/** A program that asked longer ago no longer listens: the answer would land in the shell. */
const longestQuestion = 2_000
const timeToDraw = 60
/**
 * Programs that scroll a part of the screen count on it that another size ends that. Windows that show the terminal in a size of
 * their own hear of the change only by this. The cursor stays.
 */
const wholeScreenScrolls = '\x1b7\x1b[r\x1b8'
const emptyScrollback = '\x1b[3J'
/** Ctrl+C */
const interrupt = '\x03'
const timeToEnd = 2_000
/** For many programs a second signal means that they need not clear up any more. */
const timeToInterrupt = 5_000
const timeToFinish = 10_000

export type Follower = Reader & { tell(message: TerminalMessage): void }

type Start = {
  id: string
  cwd: string
  action: { id: string; name: string; icon?: string; command: string } | null
  file: string
  arguments: string[] | string
  variables: Record<string, string | undefined>
  cols: number
  rows: number
}

/** One program in a terminal, with what it printed last. */
export class TerminalSession {
  readonly id: string
  readonly createdAt = Date.now()
  readonly ended: Promise<void>
  /** When somebody last looked at it or said that it is wanted. */
  wantedAt = Date.now()
  readonly #pty: IPty
  readonly #history = new TerminalHistory()
  readonly #followers = new Set<Follower>()
  /** Two windows would both answer a program: only the one counts in which somebody last typed. */
  #answering: Follower | null = null
  #questions = { text: '', askedAt: 0 }
  #exit: TerminalEnd | null = null
  /** Nothing was typed since somebody asked the program to end. */
  #isStopped = false
  #sequence = 0
  readonly #flow: OutputFlow
  readonly #trace: ReturnType<typeof noteTerminal>

  constructor(private readonly start: Start) {
    const { file, arguments: options, cwd, variables: env, cols, rows } = start
    this.id = start.id
    // The folder of an isolated space is none of this machine's: what opens the shell there goes to it.
    this.#pty = spawn(file, options, { name: 'xterm-256color', cwd: spaceIdOfDirectory(cwd) ? homedir() : cwd, env, cols, rows })
    this.#trace = noteTerminal(this.#pty.pid)
    this.#flow = new OutputFlow(this.#pty, this.#followers, (output) => this.#publishOutput(output))
    this.#pty.onData((output) => this.#flow.add(output))
    readToTheEnd(this.#pty)
    this.ended = new Promise((resolve) => {
      this.#pty.onExit(({ exitCode, signal }) => {
        this.#flow.finish()
        this.#exit = { exitCode, signal: nameOfSignal(signal), isStopped: this.#isStopped }
        this.#publish({ t: 'exit', s: this.id, q: (this.#sequence += 1), ...this.#exit })
        resolve()
        if (this.#listProcesses().length === 0) void this.#strikeTrace()
      })
    })
  }

  get info(): TerminalInfo {
    const { cwd, action: started } = this.start
    const action = started && { id: started.id, name: started.name, icon: started.icon }
    const status = this.#exit ? 'exited' : 'running'
    return { id: this.id, cwd, status, ...(this.#exit ?? notEnded), createdAt: this.createdAt, action }
  }

  get isFollowed(): boolean {
    return this.#followers.size > 0
  }

  // ---- what it prints

  #publishOutput(output: string): void {
    const { rest, questions } = withoutQuestions(output)
    this.#history.add(rest)
    if (questions && !this.#findWindow()) this.#questions = { text: questions, askedAt: Date.now() }
    for (const follower of this.#followers) follower.unread += output.length
    this.#publish({ t: 'output', s: this.id, q: (this.#sequence += 1), d: output })
  }

  #publish(message: TerminalMessage): void {
    for (const follower of this.#followers) follower.tell(message)
  }

  // ---- who looks at it

  follow(follower: Follower): void {
    this.wantedAt = Date.now()
    this.#flow.catchUp()
    const history = this.#history.toString()
    const { cols, rows } = this.#pty
    const { status, exitCode, signal, isStopped } = this.info
    follower.tell({ t: 'snapshot', s: this.id, q: this.#sequence, history, cols, rows, status, exitCode, signal, isStopped })
    this.#followers.add(follower)
    this.#answering ??= this.#findWindow()
    if (follower.isUnseen) return
    // A shell that has just started waits for its answers before it shows anything.
    if (this.#questions.text && Date.now() - this.#questions.askedAt < longestQuestion) {
      this.#publish({ t: 'output', s: this.id, q: (this.#sequence += 1), d: this.#questions.text })
    }
    this.#questions.text = ''
    if (this.#history.isCut && isFullScreen(history)) void this.#askToRedraw()
  }

  /** A window that shows the terminal, and so answers its program. */
  #findWindow(): Follower | null {
    return [...this.#followers].find(({ isUnseen }) => !isUnseen) ?? null
  }

  /** The window has drawn so much of what it got. */
  read(follower: Follower, length: number): void {
    follower.unread = Math.max(0, follower.unread - length)
    this.#flow.goOn()
  }

  leave(follower: Follower): void {
    if (!this.#followers.delete(follower)) return
    this.wantedAt = Date.now()
    if (this.#answering === follower) this.#answering = this.#findWindow()
    this.#flow.goOn()
  }

  /** The beginning of the picture is lost, and only the program has the whole. It draws when its size changes. */
  async #askToRedraw(): Promise<void> {
    const { cols, rows } = this.#pty
    this.resize(cols, rows + 1)
    await wait(timeToDraw)
    if (this.#pty.rows === rows + 1) this.resize(cols, rows)
  }

  // ---- what goes into it

  write(follower: Follower, input: string, size: { cols: number; rows: number }): void {
    if (this.#exit) return
    if (isAnswer(input)) {
      if (this.#answering === null || this.#answering === follower) this.#pty.write(input)
      return
    }
    this.#answering = follower
    this.#isStopped = input === interrupt
    this.resize(size.cols, size.rows)
    this.#pty.write(input)
  }

  resize(cols: number, rows: number): void {
    if (this.#exit || (cols === this.#pty.cols && rows === this.#pty.rows)) return
    this.#flow.catchUp()
    this.#publishOutput(wholeScreenScrolls)
    try {
      this.#pty.resize(cols, rows)
    } catch {
      // The program has ended, and will say so in a moment.
    }
  }

  /** As if the program had asked for it: so it holds for every window, and for those that come back. */
  clear(): void {
    this.#flow.catchUp()
    this.#publishOutput(emptyScrollback)
  }

  // ---- its end

  /** What runs in it, by name: a shell that waits is nothing. */
  listCommands(): string[] {
    if (this.#exit) return []
    const { action } = this.start
    return action ? [action.name || action.command] : [...new Set(this.#listProcesses().map(({ name }) => name))]
  }

  /** As when the window of a terminal program closes: whatever does not heed that is ended two seconds later. */
  async close(): Promise<void> {
    this.#signal('SIGHUP')
    // Stopped programs hear of it only then.
    this.#signal('SIGCONT')
    const end = Date.now() + timeToEnd
    const isAlive = () => !this.#exit || this.#listProcesses().length > 0
    while (isAlive() && Date.now() < end) await wait(50)
    this.kill()
    await this.#strikeTrace()
  }

  async #strikeTrace(): Promise<void> {
    await (await this.#trace).strike()
  }

  /** For commands that may have something to save. */
  async stop(): Promise<void> {
    if (this.#exit) return
    this.#isStopped = true
    this.#pty.write(interrupt)
    if (await Promise.race([this.ended.then(() => true), wait(timeToInterrupt, false)])) return
    this.#signal('SIGTERM')
    await Promise.race([this.ended, wait(timeToFinish)])
    this.kill()
    // Another user's program can't be ended from here, and nobody should wait for it for ever.
    await Promise.race([this.ended, wait(timeToEnd)])
  }

  kill(): void {
    this.#signal('SIGKILL')
  }

  /** Beside the first program. Once that has ended and nothing of it is left, its number may belong to somebody else's. */
  #listProcesses() {
    const { pid } = this.#pty
    return this.#exit && isRunning(pid) ? [] : listSessionProcesses(pid)
  }

  #signal(signal: NodeJS.Signals): void {
    for (const { pid } of this.#listProcesses()) signalProcess(pid, signal)
    if (this.#exit) return
    if (process.platform === 'win32') this.#pty.kill()
    else signalProcess(this.#pty.pid, signal)
  }
}

function nameOfSignal(number: number | undefined): string | null {
  return Object.entries(constants.signals).find(([, value]) => value === number)?.[0] ?? null
}

function isFullScreen(history: string): boolean {
  return history.lastIndexOf('\u001b[?1049h') > history.lastIndexOf('\u001b[?1049l')
}
