import { fork, type ChildProcess, type SpawnOptions } from 'node:child_process'
import { EventEmitter } from 'node:events'
import { Readable } from 'node:stream'
import { finished } from 'node:stream/promises'
import { fileURLToPath } from 'node:url'
import { ownGroup, type RunningProgram } from './run-program'

// A process begins as a copy of the one that starts it, which stands still meanwhile. Where all windows wait for this server,
// what is started often is started by a small process beside it. That one ends with the server, and so does what it runs.

type Start = { file: string; args: readonly string[]; options: SpawnOptions; input: string }
type News = { event: 'output' | 'messages' | 'error' | 'exit' | 'close'; value?: Buffer | string | number | null }

const programs = new Map<number, Program>()
let lastId = 0
let starter: ChildProcess | null = null

/** Only for programs that may be started twice, such as those that change nothing. */
export function startApart(start: Start): RunningProgram {
  const program = new Program((lastId += 1), start)
  programs.set(lastId, program)
  program.begin()
  return program
}

/** With what it runs, for which nobody may wait any more. */
export function endStarter(): void {
  starter?.disconnect()
  starter = null
}

class Program extends EventEmitter implements RunningProgram {
  readonly stdin = null
  readonly stdout = new Readable({ read() {} })
  readonly stderr = new Readable({ read() {} })
  #canBeginAgain = true

  constructor(
    private readonly id: number,
    private readonly start: Start,
  ) {
    super()
  }

  begin(): void {
    starter ??= beginStarter()
    tellStarter({ id: this.id, start: this.start })
  }

  kill(): void {
    this.#canBeginAgain = false
    tellStarter({ id: this.id })
  }

  hear({ event, value }: News): void {
    this.#canBeginAgain = false
    if (event === 'output') this.stdout.push(value)
    else if (event === 'messages') this.stderr.push(value)
    else if (event === 'close') this.#close(value)
    else this.emit(event, value)
  }

  loseStarter(): void {
    if (!this.#canBeginAgain) return this.#close(null)
    this.#canBeginAgain = false
    this.begin()
  }

  /** Once everything was read. */
  #close(code: News['value']): void {
    programs.delete(this.id)
    const ends = [this.stdout, this.stderr].map((stream) => {
      stream.push(null)
      return finished(stream)
    })
    void Promise.all(ends).then(() => this.emit('close', code))
  }
}

/** What doesn't arrive is sent to the next starter. One that could not be started can't even be told. */
function tellStarter(message: { id: number; start?: Start }): void {
  starter?.send?.(message, () => {})
}

function beginStarter(): ChildProcess {
  const place = fileURLToPath(new URL('starter-process.js', import.meta.url))
  const child = fork(place, {
    ...ownGroup(process.cwd()),
    execArgv: [],
    serialization: 'advanced',
    stdio: ['ignore', 'ignore', 'inherit', 'ipc'],
  })
  child.on('message', ({ id, ...news }: News & { id: number }) => programs.get(id)?.hear(news))
  const lose = () => {
    if (starter !== child) return
    starter = null
    for (const program of [...programs.values()]) program.loseStarter()
  }
  // Where the machine can start none, there may be no end either.
  child.on('error', lose)
  // Not at its exit: it may have said more than was read by then.
  return child.on('close', lose)
}
