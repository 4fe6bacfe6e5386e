import { spawn } from 'node:child_process'
import { outerVariables } from '../../processes/outer-variables'
import { runProgram, type RunResult } from '../../processes/run-program'
import { SpaceError } from '../space-error'

/** In milliseconds. */
const usualTime = 60_000
const longestCopy = 30 * 60_000

type Options = { longest?: number; signal?: AbortSignal; input?: string }

/** The programs that can run containers. Both take the same command lines. */
const programs = ['docker', 'podman']

/** A container engine of this machine, driven by its own command line. */
export class Engine {
  private constructor(
    readonly program: string,
    readonly version: string,
  ) {}

  /** The first one that answers. Rejects with a reason for the user. */
  static async find(): Promise<Engine> {
    let reason: string | null = null
    for (const program of programs) {
      const format = program === 'docker' ? '{{.Server.Version}}' : '{{.Client.Version}}'
      const { isFine, output, messages, isMissing } = await runProgram(program, ['version', '--format', format], { longest: 15_000 })
      if (isFine && output.trim()) return new Engine(program, output.trim())
      if (!isMissing) reason ??= messages.trim().split('\n').at(-1) ?? ''
    }
    throw new SpaceError('place_unavailable', reason === null
      ? 'Isolated spaces need Docker or Podman on this machine.'
      : `The container engine of this machine does not answer. ${reason}`.trim())
  }

  /** In bytes. Null: it doesn't tell. */
  async readMemory(): Promise<number | null> {
    const format = this.program === 'docker' ? '{{.MemTotal}}' : '{{.Host.MemTotal}}'
    const { output } = await this.try(['info', '--format', format], { longest: 10_000 })
    return Number(output.trim()) || null
  }

  try(args: readonly string[], { longest = usualTime, ...options }: Options = {}): Promise<RunResult> {
    return runProgram(this.program, args, { longest, ...options })
  }

  /** What it prints. Rejects with its own words. */
  async run(args: readonly string[], options?: Options): Promise<string> {
    const result = await this.try(args, options)
    if (result.isFine) return result.output
    const words = result.messages.trim().split('\n').at(-1)?.replace(/^(Error|Error response from daemon): /i, '')
    const isFull = /no space left on device/i.test(result.messages)
    throw new SpaceError(isFull ? 'disk_full' : 'engine_failed', words || `${this.program} ${args[0]} failed.`)
  }

  /** Copies what lies in a folder of this machine into one of the container's. */
  async copyInto(container: string, folder: string, target: string): Promise<void> {
    await this.run(['cp', `${folder}/.`, `${container}:${target}`], { longest: longestCopy })
  }

  /** The bytes that a command in the container prints. Rejects when they are more than `most`, or when the command fails. */
  read(container: string, command: readonly string[], { input = '', most }: { input?: string; most: number }): Promise<Buffer> {
    const signal = AbortSignal.timeout(longestCopy)
    const child = spawn(this.program, ['exec', '-i', container, ...command], { env: outerVariables(), windowsHide: true, signal })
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
