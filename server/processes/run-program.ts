import { spawn } from 'node:child_process'
import { existsSync } from 'node:fs'
import { mkdtemp, open, rm, type FileHandle } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Readable, Writable } from 'node:stream'
import { HttpFailure } from '../http/failure'
import { outerVariables } from './outer-variables'

// Programs that run until they have said all, and end with the server.

export type RunOptions = {
  /** Ends the program, and all it has started. */
  signal?: AbortSignal
  /** What it says beside its result, piece by piece. */
  onMessage?: (text: string) => void
  variables?: Record<string, string>
  input?: string
  /** Told the number of its process. */
  onStart?: (process: number) => void
  /**
   * It changes files: better that it ends its work, and takes its lock away, than that half of them stay behind when the server
   * stops. What it says is known only at its end.
   */
  outlivesServer?: boolean
  /** After so many letters the caller needs no more, and the program is ended. That counts as fine. */
  enough?: number
  /** One letter for each byte of its result, which may be no UTF-8. */
  isRaw?: boolean
}

export type RunResult = { isFine: boolean; code: number | null; output: string; messages: string }

/** Of what a program says beside its result only the end is kept. */
export const longestMessages = 16_000

/** In letters. Node.js ends at a text of twice that length, and a repository decides how much git has to say. */
const longestOutput = 2 ** 28

/** A command line of the user's. Everything it prints counts as its messages. */
export function tryShell(folder: string, command: string, options: RunOptions): Promise<RunResult> {
  const env = { ...outerVariables(), ...options.variables }
  return follow(spawn(command, { ...ownGroup(folder), env, shell: true }), folder, options, true)
}

type ProgramOptions = Pick<RunOptions, 'signal'> & {
  input?: string | Readable
  /** In milliseconds. After that it is ended, and has failed. */
  longest: number
  /** Left out: `outerVariables`. */
  env?: NodeJS.ProcessEnv
  shell?: boolean
}

/** A program of the machine's, which needs no certain folder. One that can't be started has failed, too. */
export async function runProgram(
  program: string,
  args: readonly string[],
  { longest, signal, input, env = outerVariables(), shell }: ProgramOptions,
) {
  const folder = process.cwd()
  const child = spawn(program, args, { ...ownGroup(folder), env, shell })
  const limit = AbortSignal.timeout(longest)
  const failure: RunResult = { isFine: false, code: null, output: '', messages: '' }
  const result = await follow(child, folder, { input, signal: signal ? AbortSignal.any([signal, limit]) : limit }).catch(() => failure)
  return { ...result, isMissing: child.pid === undefined }
}

/** In a group of its own a program has no terminal to ask on, and can be ended with its children. */
export function ownGroup(cwd: string) {
  return { cwd, detached: process.platform !== 'win32', windowsHide: true }
}

export type OutputFiles = { output: number; messages: number }

/** For a program that outlives the server: it would end at the first word for a pipe that nobody reads any more. */
export async function withOutputFiles(run: (files: OutputFiles) => Promise<RunResult>): Promise<RunResult> {
  const folder = await mkdtemp(join(tmpdir(), 'morvalen-'))
  const [output, messages] = [await open(join(folder, 'output'), 'w+'), await open(join(folder, 'messages'), 'w+')]
  // Open files do without their names, and so nothing is left behind when the server is gone.
  const remove = () => rm(folder, { recursive: true, force: true }).catch(() => {})
  await remove()
  try {
    const result = await run({ output: output.fd, messages: messages.fd })
    const [written, said] = [await readWhole(output), (await readWhole(messages)).slice(-longestMessages)]
    const isSilent = !result.isFine && !written && !said
    return { ...result, output: written, messages: isSilent ? await explainSilence(messages) : said }
  } finally {
    await Promise.all([output.close(), messages.close()])
    await remove()
  }
}

/** On a full disk there is no room for the words that would say so. */
async function explainSilence(messages: FileHandle): Promise<string> {
  const error = await messages.write(Buffer.alloc(longestMessages)).then(
    () => null,
    (failure: NodeJS.ErrnoException) => failure,
  )
  return /^(ENOSPC|EDQUOT)$/.test(error?.code ?? '')
    ? `The disk is full, at least where ${tmpdir()} lies. Make room on it, then try again.`
    : ''
}

/** The program has moved the place at which both read and write. */
async function readWhole(file: FileHandle): Promise<string> {
  const { size } = await file.stat()
  const { buffer, bytesRead } = await file.read({ buffer: Buffer.alloc(size), position: 0 })
  return buffer.toString('utf8', 0, bytesRead)
}

/** What is needed of a child process here. */
export type RunningProgram = {
  pid?: number
  stdin: Writable | null
  stdout: Readable | null
  stderr: Readable | null
  kill(): unknown
  on(event: 'error' | 'exit' | 'close', listener: (code: number | null) => void): unknown
}

const running = new Set<RunningProgram>()
process.on('exit', endPrograms)

/** All that are to end with the server. */
export function endPrograms(): void {
  running.forEach((child) => end(child))
}

function end(child: RunningProgram, signal: NodeJS.Signals = 'SIGTERM'): void {
  try {
    if (!child.pid) child.kill()
    else if (process.platform === 'win32') endTree(child.pid)
    else process.kill(-child.pid, signal)
  } catch {
    // The program has ended by itself.
  }
}

/** Windows has no groups: there, only the shell would end, and what it runs would go on. */
export function endTree(pid: number): void {
  spawn('taskkill', ['/pid', String(pid), '/t', '/f'], { stdio: 'ignore', windowsHide: true }).on('error', () => {})
}

/** In milliseconds. What has not cleared up and ended by then is not asked again. */
const longestFarewell = 10_000

/** In milliseconds, after the end of a program. What it leaves running in the background may keep its pipes open for good. */
const longestSilence = 200

export function follow(
  child: RunningProgram,
  folder: string,
  options: Omit<RunOptions, 'input'> & Pick<ProgramOptions, 'input'>,
  printsMessages = false,
): Promise<RunResult> {
  const { signal, onMessage, input = '', enough } = options
  let [output, messages, pieces] = ['', '', 0]
  const hear = (text: string) => {
    pieces += 1
    messages = (messages + text).slice(-longestMessages)
    onMessage?.(text)
  }
  let isWhole = true
  const collect = (text: string) => {
    pieces += 1
    if (!isWhole) return
    isWhole = output.length + text.length <= (enough ?? longestOutput)
    if (isWhole || enough) output += text
    if (!isWhole && enough) end(child)
  }
  child.stdout?.setEncoding(options.isRaw ? 'latin1' : 'utf8').on('data', printsMessages ? hear : collect)
  child.stderr?.setEncoding('utf8').on('data', hear)
  // A program that ended before it read everything closes the pipe.
  child.stdin?.on('error', () => {})
  if (typeof input === 'string') child.stdin?.end(input)
  else if (child.stdin) input.pipe(child.stdin)
  const abort = () => {
    end(child)
    // Also when the program itself has heeded that: what it started may not. Windows has ended all of it at once, and by then the
    // number may be another program's.
    if (child.pid && process.platform !== 'win32') setTimeout(() => end(child, 'SIGKILL'), longestFarewell).unref()
  }
  if (!options.outlivesServer) running.add(child)
  if (child.pid) options.onStart?.(child.pid)
  signal?.addEventListener('abort', abort)
  if (signal?.aborted) abort()
  return new Promise<RunResult>((resolve, reject) => {
    child.on('error', () => {
      if (existsSync(folder)) reject(new HttpFailure(500, 'Git is not installed on this machine.', { code: 'git-missing' }))
      else reject(new HttpFailure(404, 'This folder does not exist.', { code: 'folder-gone' }))
    })
    const finish = (code: number | null) => {
      const isEnough = !isWhole && enough !== undefined
      resolve(
        isWhole || isEnough
          ? { isFine: isEnough || code === 0, code, output, messages }
          : { isFine: false, code, output, messages: 'This is more text than can be read at once.' },
      )
    }
    const finishInSilence = (code: number | null) => {
      const heard = pieces
      // After a timer the pipes come first: this process may have been busy for longer.
      const look = () => setImmediate(() => (pieces === heard ? finish(code) : finishInSilence(code)))
      setTimeout(look, longestSilence).unref()
    }
    child.on('close', finish)
    child.on('exit', finishInSilence)
  }).finally(() => {
    // What it has left running may go on talking.
    for (const pipe of [child.stdout, child.stderr]) pipe?.removeAllListeners('data')
    running.delete(child)
    signal?.removeEventListener('abort', abort)
  })
}
