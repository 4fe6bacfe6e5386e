import { randomUUID } from 'node:crypto'
import { access, mkdir, readdir, rm, stat, writeFile } from 'node:fs/promises'
import { join, sep } from 'node:path'
import { type OpenCodeInstallation, openCodeInstallCalledOff, type OpenCodeInstallFailure } from '../../../src/contract/opencode'
import { readSetting } from '../../../src/contract/settings'
import { HttpFailure } from '../../http/failure'
import { type RunResult, tryShell } from '../../processes/run-program'
import type { Environment } from '../../environment'
import type { SettingsFile } from '../../settings/settings-file'

// An OpenCode of this server's own, for people who have none. npm brings it: so the user's registry, proxy and keys count, and npm
// tests what has come. Each installation has a folder to itself, so none is ever written over another one.

const packageName = '@opencode/cli'
/** OpenCode's newest release that this program can work with. */
const wanted = `${packageName}@2`
const folderName = 'opencode-programs'
const longestInstallation = 15 * 60_000
const command = `npm install ${wanted} --no-audit --no-fund --no-progress --fetch-retries=1`

/** Where OpenCode runs by itself, or somebody has chosen the program for all, another one would not be used. */
export function canInstallOpenCode({ openCodeUrl, fixedProgram }: Pick<Environment, 'openCodeUrl' | 'fixedProgram'>): boolean {
  return openCodeUrl === null && fixedProgram === null
}

/** A data folder that was moved, or copied to another machine, brings its program along: the settings still name the former place. */
export async function findMovedProgram(dataDirectory: string, settings: Pick<SettingsFile, 'read' | 'change'>): Promise<void> {
  const named = readSetting(settings.read(), 'opencodeBinary')
  const place = named.split(`${sep}${folderName}${sep}`)[1]
  if (!place) return
  const program = join(dataDirectory, folderName, place)
  const isThere = await access(program).then(
    () => true,
    () => false,
  )
  if (isThere && program !== named) await settings.change({ opencodeBinary: program })
}

type Running = { folder: string; step: 'download' | 'start'; calling: AbortController; done: Promise<void> }

export class OpenCodeInstaller {
  readonly #folder: string
  #running: Running | null = null

  /** `begin`: with this program from now on; rejects when it can't be used. */
  constructor(
    dataDirectory: string,
    private readonly begin: (program: string) => Promise<void>,
  ) {
    this.#folder = join(dataDirectory, folderName)
  }

  async state(): Promise<OpenCodeInstallation> {
    if (!this.#running) return null
    const { step, folder } = this.#running
    return { step, megabytes: Math.round((await sizeOf(folder)) / 1e6) }
  }

  /** Resolves when the new OpenCode is at work. Who asks meanwhile waits for the same. `inUse`: programs that are needed until then. */
  install(inUse: readonly string[]): Promise<void> {
    if (!this.#running) {
      const running: Running = {
        folder: join(this.#folder, randomUUID()),
        step: 'download',
        calling: new AbortController(),
        done: Promise.resolve(),
      }
      this.#running = running
      running.done = this.#install(running, inUse).finally(() => (this.#running = null))
    }
    return this.#running.done
  }

  /** Nothing of it stays. Resolves when it has ended. */
  async callOff(): Promise<void> {
    if (this.#running?.step !== 'download') return
    this.#running.calling.abort()
    await this.#running.done.catch(() => {})
  }

  async #install(running: Running, inUse: readonly string[]): Promise<void> {
    const { folder, calling } = running
    await this.#removeAllBut(inUse)
    await mkdir(folder, { recursive: true })
    try {
      // npm would look for a package in the folders above, and install there. Some versions run only the scripts of named packages.
      await writeFile(join(folder, 'package.json'), JSON.stringify({ private: true, allowScripts: { [packageName]: true } }))
      const signal = AbortSignal.any([calling.signal, AbortSignal.timeout(longestInstallation)])
      const result = await tryShell(folder, command, { signal })
      if (calling.signal.aborted) throw new HttpFailure(409, 'The installation was called off.', { code: openCodeInstallCalledOff })
      if (!result.isFine) throw explain(result)
      const program = join(folder, 'node_modules', '.bin', process.platform === 'win32' ? 'opencode.cmd' : 'opencode')
      await access(program).catch(() => {
        throw new HttpFailure(502, `What npm has installed as ${packageName} holds no program.`)
      })
      running.step = 'start'
      await this.begin(program)
      await this.#removeAllBut([program])
    } catch (error) {
      await rm(folder, { recursive: true, force: true, maxRetries: 5 }).catch(() => {})
      throw error
    }
  }

  /** What earlier installations, also ones that a crash has ended, have left. Windows keeps what still runs: the next one takes that. */
  async #removeAllBut(programs: readonly string[]): Promise<void> {
    for (const name of await readdir(this.#folder).catch(() => [])) {
      const path = join(this.#folder, name)
      if (!programs.some((program) => program.startsWith(path))) await rm(path, { recursive: true, force: true }).catch(() => {})
    }
  }
}

const fail = (code: OpenCodeInstallFailure, message: string) => new HttpFailure(502, message, { code })

const reasons: [sign: RegExp, code: OpenCodeInstallFailure, message: string][] = [
  [
    /\b(ENOTFOUND|EAI_AGAIN|ECONNREFUSED|ECONNRESET|ETIMEDOUT|ERR_SOCKET_TIMEOUT|ENETUNREACH|EHOSTUNREACH)\b/,
    'network',
    'npm can’t reach its registry.',
  ],
  [/\b(ENOSPC|EDQUOT)\b/, 'disk-full', 'There is no room left on the disk.'],
  [/\b(EACCES|EPERM|EROFS)\b/, 'not-allowed', 'npm may not write to its folders on this machine.'],
  [/\b(E404|ETARGET)\b/, 'not-found', `The registry that npm uses here does not have ${packageName}.`],
]

function explain({ code, messages }: RunResult): HttpFailure {
  // What the shells of all systems answer for a command that they don't know.
  if (code === 127 || code === 9009) return fail('npm-missing', 'npm is not installed on this machine. It comes with Node.js.')
  const known = reasons.find(([sign]) => sign.test(messages))
  if (known) return fail(known[1], known[2])
  const said = messages.split('\n').flatMap((line) => /^npm (?:error|ERR!) (?!code |A complete log|\s*$)(.+)$/.exec(line)?.[1] ?? [])
  return new HttpFailure(
    502,
    said[0] ? `npm could not install OpenCode: ${said[0].slice(0, 300)}` : 'npm could not install OpenCode in time.',
  )
}

async function sizeOf(folder: string): Promise<number> {
  const entries = await readdir(folder, { recursive: true, withFileTypes: true }).catch(() => [])
  const sizes = entries.map((entry) =>
    entry.isFile()
      ? stat(join(entry.parentPath, entry.name)).then(
          ({ size }) => size,
          () => 0,
        )
      : 0,
  )
  return (await Promise.all(sizes)).reduce((sum, size) => sum + size, 0)
}
