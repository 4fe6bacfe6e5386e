import { spawn } from 'node:child_process'
import { once } from 'node:events'
import { copyFile, mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import '../scripts/fetch-as-window.mjs'

export type TestServer = {
  address: string
  /** The home folder of its user, empty at first. Projects of a test belong in here. */
  home: string
}

export type RunningServer = TestServer & {
  /** Ends it, and starts it again at the same address with the same data. "SIGKILL": it can't clear up before. */
  restart(signal?: 'SIGKILL'): Promise<void>
  stop(): Promise<void>
}

/** What servers run in. */
export type ServerProgram = {
  /** Answers the address of the server. */
  begin(variables: Record<string, string>): Promise<string>
  /** Ends the server. */
  leave(): Promise<unknown>
  /** Ends the process with it. */
  end(signal?: 'SIGKILL'): Promise<unknown>
}

/** The built server on a free port, with a home and an agent of its own. */
export async function startServer(own: Record<string, string> = {}, program = createProgram()): Promise<RunningServer> {
  const home = await mkdtemp(join(tmpdir(), 'morvalen-e2e-'))
  const variables = {
    PATH: process.env.PATH ?? '',
    HOME: home,
    USERPROFILE: home,
    MORVALEN_DATA_DIR: join(home, 'data'),
    // Tests ask nobody outside of this machine. Here nobody answers, unless a test has a host of its own.
    MORVALEN_HOST_SERVICE: 'http://127.0.0.1:9',
    ...own,
  }
  // An OpenCode that is on this machine would be used at the first start.
  await mkdir(variables.MORVALEN_DATA_DIR, { recursive: true })
  await writeFile(join(variables.MORVALEN_DATA_DIR, 'settings.json'), JSON.stringify({ opencodeBinary: '' }), { flag: 'wx' }).catch(
    () => {},
  )
  // A newer list of models would be fetched at the first question.
  await copyFile(
    new URL('../server/config/models/model-catalog.json', import.meta.url),
    join(variables.MORVALEN_DATA_DIR, 'model-catalog.json'),
  )
  const begin = async (port: string) => {
    const address = await program.begin({ PORT: port, ...variables })
    // Until the agent is there, pages rightly complain that it is not.
    await fetch(`${address}/api/opencode/health?wait=30000`)
    return address
  }
  const stop = async () => {
    await program.leave()
    await rm(home, { recursive: true, force: true, maxRetries: 5 })
  }
  try {
    const address = await begin('0')
    const restart = async (signal?: 'SIGKILL') => {
      await program.end(signal)
      await begin(new URL(address).port)
    }
    return { address, home, restart, stop }
  } catch (error) {
    await stop()
    throw error
  }
}

/** The program as users start it. */
function createProgram(): ServerProgram {
  const path = fileURLToPath(new URL('../dist/server/main.js', import.meta.url))
  let end = async (_signal?: 'SIGKILL') => {}
  return {
    begin(variables) {
      const child = spawn(process.execPath, [path], { cwd: variables.HOME, env: variables, stdio: ['ignore', 'pipe', 'inherit'] })
      const exited = once(child, 'exit')
      end = async (signal) => {
        child.kill(signal)
        await exited
      }
      return readAddress(child.stdout)
    },
    leave: () => end(),
    end: (signal) => end(signal),
  }
}

async function readAddress(output: NodeJS.ReadableStream): Promise<string> {
  for await (const line of createInterface({ input: output })) {
    const address = /http:\/\/localhost:\d+/.exec(line)?.[0]
    if (address) {
      output.resume()
      return address
    }
  }
  throw new Error('The server ended before it named its address.')
}
