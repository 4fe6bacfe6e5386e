import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { access, readdir, readFile, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, delimiter, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { z } from 'zod'
import { parseJson } from '../../../src/lib/parse-json'
import { runProgram } from '../../processes/run-program'
import { basicAuthorization, sendRequest, type Target } from '../link/http-request'
import { describeForeign, describeOld } from '../link/read-version'
import { isTooOld } from '../versions'
import type { AgentProgram } from './agent-program'

// An OpenCode that the user has installed. Like its published client does it, it is started as a service, which writes down
// where it listens. The folder for that is this server's own: the service that the user's terminals share stays untouched.

const pause = 100
const longestAnswer = 5_000

const registrationIn = (stateFolder: string) => join(stateFolder, 'opencode', 'service.json')
const loadService = () => import('@opencode/client/service')

/** `folder` holds what the services of this server write down. `variables`: besides those of the user. */
export function installedOpenCode(binary: string, folder: string, variables: Record<string, string> = {}): AgentProgram {
  const stateFolder = join(folder, randomUUID())
  const file = registrationIn(stateFolder)
  const path = binary.replace(/^~(?=[\\/])/, homedir())
  const isScript = process.platform === 'win32' && /\.(cmd|bat)$/i.test(path)
  const command = isScript ? `"${path}"` : path
  return {
    binary,
    command,
    isScript,
    arguments: ['serve', '--service'],
    variables: { ...variables, XDG_STATE_HOME: stateFolder },
    endsWithInput: false,
    async findTarget(child, signal) {
      child.stdout.resume()
      for (;;) {
        signal.throwIfAborted()
        const found = await findService(file)
        if (found) return found
        await wait(pause, undefined, { signal })
      }
    },
    async explainSilence() {
      const { output } = await runProgram(command, ['--version'], { longest: longestAnswer, shell: isScript })
      const version = /^\d+\.\d+\.\d+\S*$/.exec(output.trim())?.[0]
      if (version && isTooOld(version)) return describeOld(version)
      return version || /opencode/i.test(basename(path)) ? null : describeForeign(null)
    },
  }
}

const registration = z.object({ url: z.string(), pid: z.int().positive(), password: z.string().optional() })

async function readRegistration(file: string): Promise<{ target: Target; pid: number } | null> {
  const { data } = registration.safeParse(parseJson(await readFile(file, 'utf8').catch(() => '')))
  return data ? { target: toTarget(data.url, data.password), pid: data.pid } : null
}

const ask = (target: Target, path: string) => sendRequest(target, path, { signal: AbortSignal.timeout(longestAnswer) }).catch(() => null)

/** Where the service that wrote this file answers, also when it can't be used: whoever asks it for its version learns why. */
async function findService(file: string): Promise<Target | null> {
  const { discover } = await loadService()
  const found = await discover({ file })
  if (found) return toTarget(found.url, found.auth?.password)
  const registered = await readRegistration(file)
  if (!registered) return null
  const answer = await ask(registered.target, '/api/info')
  // 404: it is older than the release of OpenCode 2. 500: it could not start.
  return answer?.status === 404 || answer?.status === 500 ? registered.target : null
}

function toTarget(url: string, password?: string): Target {
  return { url: url.replace(/\/+$/, ''), authorization: password === undefined ? null : basicAuthorization('opencode', password) }
}

/** The services of a server that was killed go on without it. */
export async function endLeftServices(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const file = registrationIn(join(folder, name))
    const { stop } = await loadService()
    if (await isStillThere(file)) await stop({ file })
    await rm(join(folder, name), { recursive: true, force: true })
  }
}

/** Port and process number may be those of other programs by now, even of another OpenCode: only this one answers there with its number. */
async function isStillThere(file: string): Promise<boolean> {
  const registered = await readRegistration(file)
  if (!registered) return false
  // The betas of OpenCode 2 have the second call.
  const answers = await Promise.all(['/api/info', '/api/health'].map((path) => ask(registered.target, path)))
  const said = await Promise.all(answers.map((answer) => answer?.json().catch(() => null)))
  return said.some((about: { pid?: unknown } | null | undefined) => about?.pid === registered.pid)
}

/** Where OpenCode's own installer and package managers put it. Null: nowhere there. */
export async function findInstalledOpenCode(): Promise<string | null> {
  // On Windows, npm makes a script that starts the program.
  const names = process.platform === 'win32' ? ['opencode.exe', 'opencode.cmd'] : ['opencode']
  const folders = [...(process.env.PATH ?? '').split(delimiter).filter(Boolean), join(homedir(), '.opencode', 'bin')]
  for (const path of folders.flatMap((folder) => names.map((name) => join(folder, name)))) {
    if (
      await access(path, constants.X_OK).then(
        () => true,
        () => false,
      )
    )
      return path
  }
  return null
}
