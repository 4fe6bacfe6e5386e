import { randomUUID } from 'node:crypto'
import { constants } from 'node:fs'
import { access, readdir, rm } from 'node:fs/promises'
import { homedir } from 'node:os'
import { delimiter, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { basicAuthorization, type Target } from '../link/http-request'
import type { AgentProgram } from './agent-program'

// An OpenCode that the user has installed. Like its published client does it, it is started as a service, which writes down
// where it listens. The folder for that is this server's own: the service that the user's terminals share stays untouched.

const pause = 100

const registrationIn = (stateFolder: string) => join(stateFolder, 'opencode', 'service.json')
const loadService = () => import('@opencode-ai/client/service')

/** `folder` holds what the services of this server write down. `variables`: besides those of the user. */
export function installedOpenCode(binary: string, folder: string, variables: Record<string, string> = {}): AgentProgram {
  const stateFolder = join(folder, randomUUID())
  const file = registrationIn(stateFolder)
  const path = binary.replace(/^~(?=[\\/])/, homedir())
  const isScript = process.platform === 'win32' && /\.(cmd|bat)$/i.test(path)
  return {
    binary,
    command: isScript ? `"${path}"` : path,
    isScript,
    arguments: ['serve', '--service'],
    variables: { ...variables, XDG_STATE_HOME: stateFolder },
    endsWithInput: false,
    async findTarget(child, signal) {
      child.stdout.resume()
      const { discover } = await loadService()
      for (;;) {
        signal.throwIfAborted()
        const found = await discover({ file })
        if (found) return toTarget(found)
        await wait(pause, undefined, { signal })
      }
    },
  }
}

function toTarget({ url, auth }: { url: string; auth?: { username: string; password: string } }): Target {
  return { url: url.replace(/\/+$/, ''), authorization: auth ? basicAuthorization(auth.username, auth.password) : null }
}

/** The services of a server that was killed go on without it. */
export async function endLeftServices(folder: string): Promise<void> {
  for (const name of await readdir(folder).catch(() => [])) {
    const file = registrationIn(join(folder, name))
    const { discover, stop } = await loadService()
    // The process number may be another program's by now, so it has to answer first.
    if (await discover({ file })) await stop({ file })
    await rm(join(folder, name), { recursive: true, force: true })
  }
}

/** Where OpenCode's own installer and package managers put it. Null: nowhere there. */
export async function findInstalledOpenCode(): Promise<string | null> {
  // On Windows, npm makes a script that starts the program.
  const names = process.platform === 'win32' ? ['opencode.exe', 'opencode.cmd'] : ['opencode']
  const folders = [...(process.env.PATH ?? '').split(delimiter).filter(Boolean), join(homedir(), '.opencode', 'bin')]
  for (const path of folders.flatMap((folder) => names.map((name) => join(folder, name)))) {
    if (await access(path, constants.X_OK).then(() => true, () => false)) return path
  }
  return null
}
