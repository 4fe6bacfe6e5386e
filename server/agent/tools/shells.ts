import { spawn, type ChildProcess, type SpawnOptions } from 'node:child_process'
import { appendFileSync, closeSync, existsSync, mkdirSync, openSync } from 'node:fs'
import { open, rm, stat } from 'node:fs/promises'
import { constants } from 'node:os'
import { join } from 'node:path'
import type { ShellInfo } from '@opencode/client'
import { ApiError } from '../http/errors'
import { ascendingId } from '../ids'
import type { Kernel, Metadata } from '../kernel'
import { outputDirectory } from './output-limit'
import { perKernel } from './per-kernel'

/** `signal` names what ended the command, when it did not end by itself. */
/** How a command ended, with the newest part of what it wrote. */
export type ShellEnd = { record: ShellInfo; output: ShellOutput }
export type ShellOutput = { output: string; cursor: number; size: number; truncated: boolean }

type ShellInput = {
  command: string
  /** The location it belongs to; it runs there unless `cwd` says otherwise. */
  directory: string
  cwd?: string
  environment?: Record<string, string>
  /** Milliseconds; 0 means no limit. */
  timeout?: number
  metadata?: Metadata
}

type Shell = {
  record: ShellInfo
  directory: string
  process: ChildProcess
  timer: NodeJS.Timeout | null
  sizeGuard: NodeJS.Timeout
  /** Why it was ended from here, if it was. */
  stopped: 'timeout' | 'killed' | null
  ended: Promise<ShellEnd>
}

const defaultPage = 64 * 1024
const largestPage = 4 * 1024 * 1024
/** A command that writes more is ended before it fills the disk. */
const largestOutput = 256 * 1024 * 1024
const checkSizeEvery = 1000
const patienceAfterTerm = 2000
const rememberedShells = 200

export const shellsOf = perKernel((kernel) => new Shells(kernel))

/** Shell commands that run one by one, without a terminal. Output goes to a file each, from which it is read in pages. */
export class Shells {
  readonly #shells = new Map<string, Shell>()
  readonly #kernel: Kernel

  constructor(kernel: Kernel) {
    this.#kernel = kernel
  }

  running(directory: string): ShellInfo[] {
    return [...this.#shells.values()]
      .filter((shell) => shell.directory === directory && shell.record.status === 'running')
      .map((shell) => shell.record)
  }

  ended(id: string): Promise<ShellEnd> {
    return this.#find(id).ended
  }

  start(input: ShellInput): ShellInfo {
    const id = ascendingId('sh')
    const file = join(outputDirectory(this.#kernel), `${id}.txt`)
    const cwd = input.cwd ?? input.directory
    const shellProgram = findShell()
    mkdirSync(outputDirectory(this.#kernel), { recursive: true, mode: 0o700 })
    const output = openSync(file, 'a', 0o600)
    const child = startProcess(shellProgram, input.command, { cwd, env: { ...process.env, ...input.environment } }, output)
    closeSync(output)

    const record: ShellInfo = {
      id,
      status: 'running',
      command: input.command,
      cwd,
      shell: shellProgram,
      file,
      ...(child.pid === undefined ? {} : { pid: child.pid }),
      metadata: input.metadata ?? {},
      time: { started: Date.now() },
    }
    const exited = new Promise<{ exit?: number; signal?: string }>((resolve) => {
      child.once('error', (error) => {
        appendFileSync(file, `${error.message}\n`)
        resolve({ exit: 127 })
      })
      // What a shell would report for a program that a signal ended.
      child.once('exit', (code, signal) =>
        resolve(signal === null ? { exit: code ?? 0 } : { exit: 128 + constants.signals[signal], signal }),
      )
    })
    const shell: Shell = {
      record,
      directory: input.directory,
      process: child,
      timer: null,
      stopped: null,
      sizeGuard: setInterval(() => void this.#endWhenFlooding(shell), checkSizeEvery).unref(),
      ended: exited.then((end) => this.#finish(shell, end)),
    }
    this.#shells.set(id, shell)
    this.#forgetOldest()
    this.#setTimer(shell, input.timeout ?? 0)
    this.#kernel.publish('shell.created', { info: record }, { directory: input.directory })
    return record
  }

  /** Replaces the time limit from now on; 0 takes it away. */
  limit(id: string, milliseconds: number): ShellInfo {
    const shell = this.#find(id)
    if (shell.record.status === 'running') this.#setTimer(shell, milliseconds)
    return shell.record
  }

  stop(id: string): Promise<ShellEnd> {
    const shell = this.#find(id)
    this.#end(shell, 'killed')
    return shell.ended
  }

  /** Ends the command if need be and forgets it with its output. */
  async remove(id: string): Promise<void> {
    const shell = this.#find(id)
    await this.stop(id)
    this.#shells.delete(id)
    await rm(shell.record.file, { force: true })
    this.#kernel.publish('shell.deleted', { id }, { directory: shell.directory })
  }

  /** A page of the output from a byte position; never cuts a character in two. */
  async output(id: string, page: { cursor?: number; limit?: number } = {}): Promise<ShellOutput> {
    const { record } = this.#find(id)
    return readOutputPage(record.file, { ...page, complete: record.status !== 'running' })
  }

  /** The newest part of the output so far. */
  async lastOutput(id: string, limit = defaultPage): Promise<ShellOutput> {
    const { record } = this.#find(id)
    return readLastOutput(record.file, { limit, complete: record.status !== 'running' })
  }

  /** Ends all commands at once, for the end of the agent. */
  close(): void {
    for (const shell of this.#shells.values()) {
      if (shell.record.status !== 'running') continue
      if (shell.timer) clearTimeout(shell.timer)
      shell.stopped ??= 'killed'
      killGroup(shell.process, 'SIGKILL')
    }
  }

  #find(id: string): Shell {
    const shell = this.#shells.get(id)
    if (!shell) throw new ApiError('ShellNotFoundError', `There is no shell command ${id}.`, { id })
    return shell
  }

  async #finish(shell: Shell, end: { exit?: number; signal?: string }): Promise<ShellEnd> {
    if (shell.timer) clearTimeout(shell.timer)
    clearInterval(shell.sizeGuard)
    releaseGuard(shell.process)
    const output = await readLastOutput(shell.record.file, { limit: defaultPage, complete: true })
    shell.record = { ...shell.record, ...end, status: shell.stopped ?? 'exited', time: { ...shell.record.time, completed: Date.now() } }
    const { id, status, exit } = shell.record
    this.#kernel.publish('shell.exited', { id, status, ...(exit === undefined ? {} : { exit }) }, { directory: shell.directory })
    return { record: shell.record, output }
  }

  async #endWhenFlooding(shell: Shell): Promise<void> {
    const size = (await stat(shell.record.file).catch(() => null))?.size ?? 0
    if (size > largestOutput) this.#end(shell, 'killed')
  }

  #setTimer(shell: Shell, milliseconds: number): void {
    if (shell.timer) clearTimeout(shell.timer)
    shell.timer = milliseconds > 0 ? setTimeout(() => this.#end(shell, 'timeout'), Math.min(milliseconds, 2 ** 31 - 1)) : null
  }

  #end(shell: Shell, reason: 'timeout' | 'killed'): void {
    if (shell.record.status !== 'running' || shell.stopped) return
    shell.stopped = reason
    killGroup(shell.process, 'SIGTERM')
    // Also when the command itself has ended: what it started may still be there.
    setTimeout(() => killGroup(shell.process, 'SIGKILL'), patienceAfterTerm).unref()
  }

  #forgetOldest(): void {
    const ended = [...this.#shells.values()].filter((shell) => shell.record.status !== 'running')
    for (const shell of ended.slice(0, Math.max(0, ended.length - rememberedShells))) this.#shells.delete(shell.record.id)
  }
}

async function readLastOutput(path: string, page: { limit: number; complete: boolean }): Promise<ShellOutput> {
  const size = (await stat(path).catch(() => null))?.size ?? 0
  const last = await readOutputPage(path, { ...page, cursor: Math.max(0, size - page.limit) })
  return { ...last, truncated: size > page.limit }
}

async function readOutputPage(path: string, page: { cursor?: number; limit?: number; complete: boolean }): Promise<ShellOutput> {
  const file = await open(path, 'r').catch(() => null)
  if (!file) return { output: '', cursor: 0, size: 0, truncated: false }
  try {
    const { size } = await file.stat()
    const cursor = page.cursor ?? 0
    if (cursor >= size) return { output: '', cursor: size, size, truncated: false }
    const buffer = Buffer.alloc(Math.min(page.limit ?? defaultPage, largestPage, size - cursor))
    const { bytesRead } = await file.read(buffer, 0, buffer.length, cursor)
    const bytes = buffer.subarray(0, bytesRead)
    const start = cursor === 0 ? 0 : firstCharacter(bytes)
    const end = page.complete && cursor + bytesRead === size ? bytesRead : lastWholeCharacter(bytes)
    return { output: bytes.toString('utf8', start, end), cursor: cursor + end, size, truncated: cursor + end < size }
  } finally {
    await file.close()
  }
}

/** The position behind bytes that belong to a character begun before this page. */
function firstCharacter(bytes: Buffer): number {
  let at = 0
  while (at < 3 && at < bytes.length && (bytes[at]! & 0xc0) === 0x80) at++
  return at
}

/** The position where a character begins whose last bytes are missing, else the end. */
function lastWholeCharacter(bytes: Buffer): number {
  for (let back = 1; back <= 3 && back <= bytes.length; back++) {
    const byte = bytes[bytes.length - back]!
    if ((byte & 0xc0) === 0x80) continue
    const length = byte >= 0xf0 ? 4 : byte >= 0xe0 ? 3 : byte >= 0xc0 ? 2 : 1
    return length > back ? bytes.length - back : bytes.length
  }
  return bytes.length
}

/**
 * Runs beside every command and reads from a pipe that the agent holds. When the agent dies, whatever way, the pipe
 * ends and the guard ends the whole group; a line on it lets the guard go.
 */
const guarded = '(read -r _ <&3 || kill -KILL 0) >/dev/null 2>&1 & exec 3<&-; exec "$0" -c "$1"'

function startProcess(shellProgram: string, command: string, place: { cwd: string; env: NodeJS.ProcessEnv }, output: number): ChildProcess {
  if (process.platform === 'win32') {
    const options = { ...place, stdio: ['ignore', output, output], windowsVerbatimArguments: true } satisfies SpawnOptions
    return spawn(shellProgram, ['/d', '/s', '/c', command], options)
  }
  // A group of its own, so that everything the command starts can be ended with it.
  const options = { ...place, detached: true, stdio: ['ignore', output, output, 'pipe'] } satisfies SpawnOptions
  const child: ChildProcess = spawn('/bin/sh', ['-c', guarded, shellProgram, command], options)
  // The guard may be gone already.
  child.stdio[3]?.on('error', () => {})
  return child
}

function releaseGuard(child: ChildProcess): void {
  const pipe = child.stdio[3]
  if (pipe && 'end' in pipe) pipe.end('\n')
}

function findShell(): string {
  if (process.platform === 'win32') return process.env.ComSpec ?? 'cmd.exe'
  return ['/bin/bash', '/usr/bin/bash'].find((path) => existsSync(path)) ?? '/bin/sh'
}

function killGroup(child: ChildProcess, signal: NodeJS.Signals): void {
  if (child.pid === undefined) return
  if (process.platform === 'win32') {
    spawn('taskkill', ['/pid', String(child.pid), '/t', '/f'], { stdio: 'ignore' })
    return
  }
  try {
    process.kill(-child.pid, signal)
  } catch {
    // The command has ended by itself meanwhile.
  }
}
