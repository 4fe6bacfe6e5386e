import { type ChildProcess, spawn } from 'node:child_process'
import { once } from 'node:events'
import { mkdir, mkdtemp, readFile, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'
import '../scripts/fetch-as-window.mjs'

export type Started = { address: string; pid: number; stop(): Promise<void> }

const home = await mkdtemp(join(tmpdir(), 'morvalen-bench-'))
const running = new Set<ChildProcess>()

export const benchProject = home

/** The built server on a free port, with its own data folder and, unless told otherwise, its own demonstration agent. */
export async function startBuiltServer(variables: Record<string, string> = {}): Promise<Started> {
  const data = join(home, `data-${running.size}-${Date.now()}`)
  // An OpenCode that is on this machine would be used at the first start.
  await mkdir(data)
  await writeFile(join(data, 'settings.json'), JSON.stringify({ opencodeBinary: '' }))
  return startProgram(built('../dist/server/main.js'), { PORT: '0', MORVALEN_DATA_DIR: data, ...variables }, /http:\/\/localhost:\d+/)
}

/** Pages and server as they follow changes of the sources. */
export function startDevelopmentServer(port: number): Promise<Started> {
  const variables = { PORT: String(port), MORVALEN_DATA_DIR: join(home, `data-${port}`) }
  return startProgram(built('../scripts/dev.mjs'), variables, /http:\/\/localhost:\d+/)
}

export async function startBuiltAgent(): Promise<Started> {
  const program = built('../dist/server/agent.js')
  const agent = await startProgram(program, { MORVALEN_AGENT_PORT: '0', MORVALEN_AGENT_DATA: join(home, 'agent') }, /"port":(\d+)/)
  return { ...agent, address: `http://127.0.0.1:${agent.address.replace(/\D/g, '')}` }
}

/** A server of a few lines that does the same work with nothing of ours: what the machine itself costs. */
export function startPlainServer(upstream = ''): Promise<Started> {
  return startProgram(built('./plain-server.mjs'), { UPSTREAM: upstream }, /http:\/\/localhost:\d+/)
}

function built(path: string): string {
  return fileURLToPath(new URL(path, import.meta.url))
}

async function startProgram(program: string, variables: Record<string, string>, ready: RegExp): Promise<Started> {
  const env = { PATH: process.env.PATH, HOME: home, USERPROFILE: home, ...variables }
  const child = spawn(process.execPath, [program], { cwd: home, env, stdio: ['ignore', 'pipe', 'inherit'] })
  running.add(child)
  const exited = once(child, 'exit')
  const stop = async () => {
    child.kill()
    await exited
    running.delete(child)
  }
  for await (const line of createInterface({ input: child.stdout })) {
    const address = ready.exec(line)?.[0]
    if (!address) continue
    child.stdout.resume()
    return { address, pid: child.pid ?? 0, stop }
  }
  throw new Error(`${program} ended before it was ready.`)
}

/** Processor time the process has used, and what it started and has ended since, in ms, and its memory in MB. Linux only; elsewhere the figures are missing. */
export async function usageOf(pid: number): Promise<{ processor: number; ofEnded: number; memory: number }> {
  try {
    const fields = (await readFile(`/proc/${pid}/stat`, 'utf8')).split(') ')[1]?.split(' ') ?? []
    const [own = NaN, ofEnded = NaN] = [11, 13].map((at) => (Number(fields[at]) + Number(fields[at + 1])) * 10)
    const resident = /VmRSS:\s+(\d+)/.exec(await readFile(`/proc/${pid}/status`, 'utf8'))?.[1]
    return { processor: own, ofEnded, memory: Number(resident) / 1024 }
  } catch {
    return { processor: NaN, ofEnded: NaN, memory: NaN }
  }
}

export async function stopAll(): Promise<void> {
  await Promise.all(
    [...running].map(async (child) => {
      if (child.exitCode !== null || child.signalCode !== null) return
      const exited = once(child, 'exit')
      child.kill()
      await exited
    }),
  )
  await rm(home, { recursive: true, force: true, maxRetries: 5 })
}
