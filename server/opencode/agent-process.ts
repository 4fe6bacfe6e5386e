import { spawn, type ChildProcess, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { randomBytes } from 'node:crypto'
import { once } from 'node:events'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import type { Environment, Log, OpenCodeState } from '../services'
import { basicAuthorization, type Target } from './http-request'

const longestStart = 30_000
const longestFarewell = 5_000
const keptErrorLines = 40
/** Shorter values are words such as "true". */
const shortestSecret = 6

/** Belongs to this server or to the program that started it, and would mislead the commands the agent runs. */
const ownVariables = /^(MORVALEN_.*|OPENCODE_URL|PORT|HOST|NODE_ENV|INIT_CWD|npm_.*)$/i

type History = Pick<NonNullable<OpenCodeState['history']>, 'lastManagedOpenCodeProcess' | 'lastOpenCodeLaunchDiagnostics'>

type Start = {
  child: ChildProcess
  launchedAt: string
  /** The last lines of its error output. */
  errors: string[]
  target: Promise<Target>
  hasEnded: boolean
}

/**
 * The demonstration agent as a child of this server. It ends when the pipe to its standard input closes, so it never
 * outlives the server, however that ended.
 */
export class AgentProcess {
  readonly #environment: Environment
  readonly #log: Log
  readonly #onDeath: () => void
  readonly #readVariables: () => Readonly<Record<string, string>>
  #start: Start | null = null
  #isClosing = false

  /** `readVariables`: what the user wants it to have besides the environment of this server. */
  constructor(environment: Environment, log: Log, onDeath: () => void, readVariables: () => Readonly<Record<string, string>>) {
    this.#environment = environment
    this.#log = log
    this.#onDeath = onDeath
    this.#readVariables = readVariables
  }

  get isRunning(): boolean {
    return this.#start !== null && !this.#start.hasEnded
  }

  get history(): History {
    if (!this.#start) return {}
    const { child, launchedAt, errors } = this.#start
    const { pid, exitCode, signalCode } = child
    return {
      lastManagedOpenCodeProcess: { pid, exitCode, signalCode, stderrTail: errors.join('\n') },
      lastOpenCodeLaunchDiagnostics: { launchedAt },
    }
  }

  /** Where the agent listens. Starts it when it does not run. Rejects when it ends before it listens. */
  reach(): Promise<Target> {
    if (!this.#start || this.#start.hasEnded) this.#start = this.#launch()
    return this.#start.target
  }

  /** Ends an agent that no longer answers. */
  kill(): void {
    this.#start?.child.kill('SIGKILL')
  }

  async close(): Promise<void> {
    this.#isClosing = true
    if (!this.#start || this.#start.hasEnded) return
    const { child } = this.#start
    const ended = once(child, 'exit')
    child.stdin?.end()
    const timer = setTimeout(() => this.kill(), longestFarewell)
    await ended
    clearTimeout(timer)
  }

  #launch(): Start {
    const { agentCommand, dataDirectory, workingDirectory } = this.#environment
    const secret = randomBytes(24).toString('base64url')
    const variables = this.#readVariables()
    const secrets = [secret, ...Object.values(variables).flatMap((value) => value.split('\n'))].filter(({ length }) => length >= shortestSecret)
    const inherited = Object.entries(process.env).filter(([name]) => !ownVariables.test(name))
    const child = spawn(agentCommand.command, agentCommand.arguments, {
      cwd: workingDirectory,
      env: {
        ...Object.fromEntries(inherited),
        ...variables,
        MORVALEN_AGENT_PORT: '0',
        MORVALEN_AGENT_DATA: join(dataDirectory, 'agent'),
        MORVALEN_AGENT_SECRET: secret,
        // Somebody holds its standard input, and its end means the end of that program.
        MORVALEN_AGENT_PARENT: '1',
      },
      stdio: 'pipe',
      windowsHide: true,
      // Ctrl+C in the terminal is for the server, which then ends the agent in good order.
      detached: process.platform !== 'win32',
    })
    const target = readPort(child).then((port) => toTarget(port, secret))
    const start: Start = { child, launchedAt: new Date().toISOString(), errors: [], target, hasEnded: false }

    child.stdin.on('error', () => {})
    createInterface({ input: child.stderr }).on('line', (text) => {
      const line = secrets.reduce((shown, hidden) => shown.replaceAll(hidden, '(secret)'), text)
      this.#log.warn('agent', line)
      start.errors.push(line)
      if (start.errors.length > keptErrorLines) start.errors.shift()
    })
    const end = (reason: string) => {
      start.hasEnded = true
      if (this.#isClosing) return
      this.#log.warn('opencode', `The agent ended (${reason}).`)
      this.#onDeath()
    }
    child.on('error', (error) => end(error.message))
    child.on('exit', (code, signal) => end(signal ?? `code ${code}`))
    return start
  }
}

function toTarget(port: number, secret: string): Target {
  return { url: `http://127.0.0.1:${port}`, authorization: basicAuthorization('opencode', secret) }
}

/** The agent tells its port in one line of JSON as soon as it listens. */
function readPort(child: ChildProcessWithoutNullStreams): Promise<number> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => {
      reject(new Error('The agent did not start in time.'))
      child.kill('SIGKILL')
    }, longestStart)
    const fail = () => {
      clearTimeout(timer)
      reject(new Error('The agent ended before it answered.'))
    }
    child.on('error', fail)
    child.on('exit', fail)
    createInterface({ input: child.stdout }).on('line', (line) => {
      const port = /^\{.*"port": ?(\d+)/.exec(line)?.[1]
      if (!port) return
      clearTimeout(timer)
      resolve(Number(port))
    })
  })
}
