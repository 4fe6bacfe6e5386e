import { spawn, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { once } from 'node:events'
import { outerVariables } from '../../processes/outer-variables'
import { readLines } from '../../processes/read-lines'
import { endTree } from '../../processes/run-program'
import type { Environment } from '../../environment'
import type { Log } from '../../log'
import type { Target } from '../link/http-request'
import type { OpenCodeState } from '../link/open-code-link'
import type { AgentProgram } from './agent-program'
import { describeSurroundings } from './surroundings'

const longestStart = 30_000
const longestFarewell = 5_000
const keptErrorLines = 40
/** A program that repeats itself for ever would keep this server from everything else. */
const mostLinesPerSecond = 200
/** Shorter values are words such as "true". */
const shortestSecret = 6

type History = Pick<NonNullable<OpenCodeState['history']>, 'lastManagedOpenCodeProcess' | 'lastOpenCodeLaunchDiagnostics'>

type Start = {
  child: ChildProcessWithoutNullStreams
  program: AgentProgram
  launchedAt: string
  surroundings: ReturnType<typeof describeSurroundings>
  /** The last lines of its error output. */
  errors: string[]
  target: Promise<Target>
  hasEnded: boolean
}

export type AgentOptions = {
  environment: Pick<Environment, 'workingDirectory'>
  log: Log
  /** Asked at each start. */
  chooseProgram: () => AgentProgram
  /** What the user wants it to have besides the environment of this server. */
  readVariables: () => Readonly<Record<string, string>>
  onDeath?: () => void
}

/** The agent as a child of this server. */
export class AgentProcess {
  #start: Start | null = null
  #isClosing = false

  constructor(private readonly options: AgentOptions) {}

  get isRunning(): boolean {
    return this.#start !== null && !this.#start.hasEnded
  }

  get history(): History {
    if (!this.#start) return {}
    const { child, program, launchedAt, surroundings, errors } = this.#start
    const { pid, exitCode, signalCode } = child
    const { binary, arguments: args } = program
    return {
      lastManagedOpenCodeProcess: { pid, exitCode, signalCode, stderrTail: errors.join('\n') },
      lastOpenCodeLaunchDiagnostics: { launchedAt, ...surroundings, ...(binary !== null && { binary, args }) },
    }
  }

  /** Where the agent listens. Starts it when it does not run. Rejects when it ends before it listens. */
  async reach(): Promise<Target> {
    if (this.#isClosing) throw new Error('The server is ending.')
    if (!this.#start || this.#start.hasEnded) this.#start = this.#launch()
    return this.#start.target
  }

  /** Asks it to end. The next `reach` starts it anew. */
  end(): void {
    if (!this.#start || this.#start.hasEnded) return
    const { child, program } = this.#start
    if (program.endsWithInput) child.kill()
    else signalAll(child, 'SIGTERM')
  }

  /** Ends an agent that no longer answers. */
  kill(): void {
    if (this.#start) signalAll(this.#start.child, 'SIGKILL')
  }

  async close(): Promise<void> {
    this.#isClosing = true
    if (!this.#start || this.#start.hasEnded) return
    const { child, program } = this.#start
    const ended = once(child, 'exit')
    if (program.endsWithInput) child.stdin.end()
    else this.end()
    const timer = setTimeout(() => this.kill(), longestFarewell)
    await ended
    clearTimeout(timer)
  }

  #launch(): Start {
    const { environment, chooseProgram, readVariables, log, onDeath } = this.options
    const program = chooseProgram()
    const variables = readVariables()
    const values = [...Object.values(variables), ...(program.secrets ?? [])].flatMap((value) => value.split('\n'))
    const secrets = [program.variables.MORVALEN_AGENT_SECRET ?? '', ...values].filter(({ length }) => length >= shortestSecret)
    const child = (program.start ?? spawn)(program.command, program.arguments, {
      cwd: environment.workingDirectory,
      env: { ...outerVariables(), ...variables, ...program.variables },
      stdio: 'pipe',
      shell: program.isScript,
      windowsHide: true,
      // Ctrl+C in the terminal is for the server, which then ends the agent in good order.
      detached: process.platform !== 'win32',
    })
    const target = findTarget(program, child)
    const surroundings = describeSurroundings(environment.workingDirectory, { ...outerVariables(), ...variables, ...program.variables })
    const start: Start = { child, program, launchedAt: new Date().toISOString(), surroundings, errors: [], target, hasEnded: false }

    child.stdin.on('error', () => {})
    let [second, lines] = [0, 0]
    readLines(child.stderr, (text) => {
      const now = Math.floor(performance.now() / 1000)
      lines = now === second ? lines + 1 : 1
      second = now
      if (lines > mostLinesPerSecond) return
      const line = secrets.reduce((shown, hidden) => shown.replaceAll(hidden, '(secret)'), text)
      log.warn('agent', line)
      start.errors.push(line)
      if (start.errors.length > keptErrorLines) start.errors.shift()
    })
    const end = (reason: string) => {
      start.hasEnded = true
      if (this.#isClosing) return
      log.warn('opencode', `The agent ended (${reason}).`)
      onDeath?.()
    }
    child.on('error', (error) => end(error.message))
    child.on('exit', (code, signal) => end(signal ?? `code ${code}`))
    return start
  }
}

function findTarget(program: AgentProgram, child: ChildProcessWithoutNullStreams): Promise<Target> {
  const search = new AbortController()
  const timer = setTimeout(() => {
    search.abort(new Error('The agent did not start in time.'))
    signalAll(child, 'SIGKILL')
  }, longestStart)
  child.on('error', ({ code, message }: NodeJS.ErrnoException) => {
    const reason = code === 'ENOENT' ? 'There is no such program' : code === 'EACCES' ? 'This program may not be run' : message
    search.abort(new Error(`${reason}: ${program.command}`))
  })
  child.on('exit', () => search.abort(new Error('The agent ended before it answered.')))
  return program
    .findTarget(child, search.signal)
    .catch(async (error: unknown) => {
      const explanation = child.pid === undefined ? null : await program.explainSilence?.()
      throw explanation ?? (search.signal.aborted ? search.signal.reason : error)
    })
    .finally(() => clearTimeout(timer))
}

/** Installed programs are often started by a small one, which must not end alone. */
function signalAll(child: ChildProcessWithoutNullStreams, signal: NodeJS.Signals): void {
  try {
    if (!child.pid) child.kill(signal)
    else if (process.platform === 'win32') endTree(child.pid)
    else process.kill(-child.pid, signal)
  } catch {
    // The agent has ended by itself.
  }
}
