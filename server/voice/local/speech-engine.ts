/*
 * Runs speech tasks in a child process that starts with the first task and is stopped after a
 * while without any. `run` queues a task, takes the running child or starts one, and `#ask` sends
 * the task and waits for a result, a failure or the child's end. `#process` is what they share: it
 * is emptied when the child is stopped or ends, so the next task gets a new one.
 */
import { type ChildProcess, spawn } from 'node:child_process'
import { oneAtATime } from '../../../src/lib/in-turn'
import type { Environment } from '../../environment'
import type { Log } from '../../log'
import { SpeechFailure } from '../speech-service'
import type { EngineMessage, EngineTask, ResultOf } from './engine-process'

/** A piece of speech is done by then, also on a small machine. */
const patience = 300_000
/** A model that nobody uses gives its memory back. */
const idleTime = 180_000

const cannotLoad = 'The speech model could not be started. Delete it in the settings and download it again, or choose another one.'

const noMemory =
  'The system has ended the speech model, most likely for want of memory. Close other programs on the machine that Morvalen runs on, or choose a smaller model.'

/** Does one task after the other in a process of its own, which is there only while it is used. */
export class SpeechEngine {
  #process: ChildProcess | null = null
  readonly #inTurn = oneAtATime()
  #idle: NodeJS.Timeout | undefined

  constructor(
    private readonly program: Environment['speechCommand'],
    private readonly log: Log,
  ) {}

  /** Rejects with a SpeechFailure, and at once when `signal` ends the wait. */
  run<Task extends EngineTask>(task: Task, signal: AbortSignal): Promise<ResultOf<Task>> {
    const turn = this.#inTurn(async () => {
      // A task given up while it waited for its turn starts no process.
      signal.throwIfAborted()
      clearTimeout(this.#idle)
      this.#process ??= this.#start()
      try {
        return await this.#ask(this.#process, task)
      } finally {
        // Set after failures too. With unref the timer does not keep the server's process alive.
        this.#idle = setTimeout(() => void this.stop(), idleTime).unref()
      }
    })
    // Giving up ends only the caller's wait. A task already sent runs on in the child and keeps
    // its turn, so the next one waits for it.
    return new Promise((resolve, reject) => {
      const leave = () => reject(signal.reason as Error)
      signal.addEventListener('abort', leave)
      turn.then(resolve, reject).finally(() => signal.removeEventListener('abort', leave))
    })
  }

  /** Afterwards the files of its model can be deleted. */
  async stop(): Promise<void> {
    clearTimeout(this.#idle)
    const child = this.#process
    if (!child) return
    // The next task gets a new one.
    this.#process = null
    // Listens before the kill, so the exit cannot be missed. A task still running fails through
    // that same exit.
    const ended = new Promise((resolve) => child.once('exit', resolve))
    child.kill()
    await ended
  }

  #ask<Task extends EngineTask>(child: ChildProcess, task: Task): Promise<ResultOf<Task>> {
    return new Promise((resolve, reject) => {
      let isLoaded = false
      let complaint = ''
      // The kill rejects nothing itself; the exit that follows does, through `fail`. It sends
      // SIGTERM, so it is not taken for want of memory as SIGKILL is.
      const timer = setTimeout(() => child.kill(), patience)
      const fail = (reason: string, isKilled = false) => {
        settle()
        this.log.warn('voice', `The speech engine failed. ${reason} ${complaint}`)
        if (isKilled || complaint.includes('bad_alloc')) return reject(new SpeechFailure(noMemory, { code: 'speech-memory' }))
        reject(
          isLoaded
            ? new SpeechFailure('The speech model failed.', { code: 'server-failed' })
            : new SpeechFailure(cannotLoad, { code: 'speech-model-broken' }, true),
        )
      }
      const onError = (error: Error) => fail(error.message)
      const onExit = (code: number | null, signal: string | null) => fail(`It ended with ${code ?? signal}.`, signal === 'SIGKILL')
      // Each chunk replaces the one before, so the log gets at most 500 characters.
      const onComplaint = (data: Buffer) => {
        // Later it may repeat the user's words.
        if (!isLoaded) complaint = String(data).trim().slice(-500)
      }
      const onMessage = (message: EngineMessage) => {
        if (message.type === 'loaded') return void (isLoaded = true)
        if (message.type === 'failed') return fail(message.reason)
        settle()
        resolve(message.result as ResultOf<Task>)
      }
      // The child serves later tasks as well. Listeners left on it would take their messages and
      // exits for this task's.
      const settle = () => {
        clearTimeout(timer)
        child.off('message', onMessage).off('error', onError).off('exit', onExit).stderr?.off('data', onComplaint)
      }
      child.on('message', onMessage).on('error', onError).on('exit', onExit).stderr?.on('data', onComplaint)
      child.send(task)
    })
  }

  #start(): ChildProcess {
    const { command, arguments: options } = this.program
    // Stderr is piped for the complaints, and ipc carries tasks and results. Advanced
    // serialization keeps typed arrays such as the samples intact, which JSON would not.
    const child = spawn(command, options, { stdio: ['ignore', 'ignore', 'pipe', 'ipc'], serialization: 'advanced', windowsHide: true })
    const forget = () => {
      // After a stop, a new child may already be in place when the old one's exit arrives, and
      // must not be forgotten.
      if (this.#process === child) this.#process = null
    }
    return child.on('exit', forget).on('error', forget)
  }
}
