import { type ChildProcessWithoutNullStreams, spawn } from 'node:child_process'
import { outerVariables } from '../../processes/outer-variables'
import { runProgram, type RunResult } from '../../processes/run-program'
import { SpaceError } from '../space-error'
import { findMachineFailure, machineArguments } from './machine'

/** In milliseconds. */
const usualTime = 60_000
const longestCopy = 30 * 60_000
const longestSearch = 20_000

type Options = { longest?: number; signal?: AbortSignal; input?: string }

const daemonWords = /^Error response from daemon: /i

/** The programs that can run containers. Both take the same command lines. */
export const enginePrograms = ['docker', 'podman'] as const
export type EngineProgram = (typeof enginePrograms)[number]

type CommandLine = { file: string; arguments: string[] }

/** A container engine of this machine or another, driven by its own command line. */
export class Engine {
  private constructor(
    readonly program: EngineProgram,
    readonly version: string,
    /** Null: this one. */
    readonly machine: string | null,
  ) {}

  /** The first one that answers. Rejects with a reason for the user. */
  static async find(machine: string | null, programs: readonly EngineProgram[] = enginePrograms): Promise<Engine> {
    let reason: string | null = null
    for (const program of programs) {
      const engine = new Engine(program, '', machine)
      // On some systems Podman's program is there without anything that runs containers, and knows its version all the same.
      const question = program === 'docker' ? ['version', '--format', '{{.Server.Version}}'] : ['info', '--format', '{{.Version.Version}}']
      const result = await engine.try(question, { longest: longestSearch })
      const failure = machine !== null && findMachineFailure(machine, result)
      if (failure) throw failure
      if (result.isFine && result.output.trim()) return new Engine(program, result.output.trim(), machine)
      // A shell that has not found the program ends so.
      const isMissing = machine === null ? result.isMissing : result.code === 127
      if (!isMissing) reason ??= result.messages.trim().split('\n').at(-1) ?? ''
    }
    const [place, code] = machine === null ? ['this machine', 'place_unavailable'] : [machine, 'machine_no_engine']
    throw new SpaceError(
      code,
      reason === null
        ? `Isolated spaces need Docker or Podman on ${place}.`
        : `The container engine of ${place} does not answer. ${reason}`.trim(),
      { machine, reason: reason ?? '' },
    )
  }

  /** How a program of this machine has the engine do this. */
  commandLine(args: readonly string[], { hasTerminal = false } = {}): CommandLine {
    if (this.machine === null) return { file: this.program, arguments: [...args] }
    return { file: 'ssh', arguments: machineArguments(this.machine, [this.program, ...args], hasTerminal) }
  }

  spawn(args: readonly string[], signal?: AbortSignal): ChildProcessWithoutNullStreams {
    const { file, arguments: words } = this.commandLine(args)
    return spawn(file, words, { env: outerVariables(), windowsHide: true, signal })
  }

  /** In bytes. Null: it doesn't tell. */
  async readMemory(): Promise<number | null> {
    const format = this.program === 'docker' ? '{{.MemTotal}}' : '{{.Host.MemTotal}}'
    const { output } = await this.try(['info', '--format', format], { longest: longestSearch })
    return Number(output.trim()) || null
  }

  try(args: readonly string[], { longest = usualTime, ...options }: Options = {}): Promise<RunResult & { isMissing: boolean }> {
    const { file, arguments: words } = this.commandLine(args)
    return runProgram(file, words, { longest, ...options })
  }

  /** What it prints. Rejects with its own words. */
  async run(args: readonly string[], options?: Options): Promise<string> {
    return this.#requireFine(args, await this.try(args, options))
  }

  #requireFine([action]: readonly string[], result: RunResult & { isMissing: boolean }): string {
    if (result.isFine) return result.output
    const failure = this.machine !== null && findMachineFailure(this.machine, result)
    if (failure) throw failure
    const lines = result.messages.trim().split('\n')
    // Docker's program adds a line of its own, which only says that something has failed.
    const words = (lines.find((line) => daemonWords.test(line)) ?? lines.at(-1))?.replace(daemonWords, '').replace(/^Error: /i, '')
    const isFull = /no space left on device/i.test(result.messages)
    throw new SpaceError(isFull ? 'disk_full' : 'engine_failed', words || `${this.program} ${action} failed.`)
  }

  /** Copies what lies in a folder of this machine into one of the container's. */
  async copyInto(container: string, folder: string, target: string, signal?: AbortSignal): Promise<void> {
    if (this.machine === null)
      return void (await this.run(['cp', `${folder}/.`, `${container}:${target}`], { longest: longestCopy, signal }))
    const args = ['cp', '-', `${container}:${target}`]
    const { file, arguments: words } = this.commandLine(args)
    // Else tar fills its end up as on a tape: podman may listen no longer by then, and call that a failure. BusyBox does neither, and
    // refuses the option, so on Linux a variable says it. The other one keeps macOS from adding files of its own.
    const unfilled = ['-b', '1']
    const packer = spawn('tar', [...(process.platform === 'linux' ? [] : unfilled), '-C', folder, '-cf', '-', '.'], {
      env: { ...outerVariables(), TAR_OPTIONS: unfilled.join(' '), COPYFILE_DISABLE: '1' },
      stdio: ['ignore', 'pipe', 'ignore'],
      windowsHide: true,
    })
    const isPacked = new Promise<boolean>((resolve) => packer.on('error', () => resolve(false)).on('close', (code) => resolve(code === 0)))
    const result = await runProgram(file, words, { longest: longestCopy, signal, input: packer.stdout })
    if (!result.isFine) packer.kill()
    this.#requireFine(args, result)
    if (!(await isPacked))
      throw new SpaceError('copy_failed', 'The files could not be packed for the other machine, which takes the program "tar".')
  }

  /** The bytes that a command in the container prints. Rejects when they are more than `most`, or when the command fails. */
  read(container: string, command: readonly string[], { input = '', most }: { input?: string; most: number }): Promise<Buffer> {
    const child = this.spawn(['exec', '-i', container, ...command], AbortSignal.timeout(longestCopy))
    const chunks: Buffer[] = []
    let size = 0
    child.stdout.on('data', (chunk: Buffer) => {
      size += chunk.length
      if (size > most) child.kill()
      else chunks.push(chunk)
    })
    child.stderr.resume()
    // The program may end before it has read everything.
    child.stdin.on('error', () => {}).end(input)
    return new Promise((resolve, reject) => {
      child.on('error', reject)
      child.on('close', (code) => {
        if (size > most) reject(new SpaceError('changes_too_large', 'The changes of this space are too large to be brought over.'))
        else if (code === 0) resolve(Buffer.concat(chunks))
        else reject(new SpaceError('patch_not_possible', 'The git repository in this space is damaged, so its changes cannot be read.'))
      })
    })
  }
}
