import type { Page } from '@playwright/test'
import { mkdir, readdir, readFile, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { fileURLToPath } from 'node:url'
import { usageOf } from './processes'

const megabyte = 2 ** 20
/** With `HOLDINGS_SNAPSHOTS=folder` each count leaves a heap snapshot of window, server and agent there, for the browser's tools. */
const snapshots = process.env.HOLDINGS_SNAPSHOTS

/** Amounts by their names. Those that begin with "memory" are in MB. */
export type Holdings = Record<string, number>

/** For a page before it loads: it counts the timers that run. */
export const countTimers = `{
  const running = (window.runningTimers = new Set())
  for (const kind of ['Timeout', 'Interval']) {
    const [set, clear] = [window['set' + kind], window['clear' + kind]]
    window['set' + kind] = (work, ...rest) => {
      const id = set((...given) => (kind === 'Timeout' && running.delete(id), work(...given)), ...rest)
      running.add(id)
      return id
    }
    window['clear' + kind] = (id) => (running.delete(id), clear(id))
  }
}`

export async function readWindow(page: Page): Promise<Holdings> {
  const devtools = await page.context().newCDPSession(page)
  for (let pass = 0; pass < 3; pass += 1) await devtools.send('HeapProfiler.collectGarbage')
  const { usedSize } = await devtools.send('Runtime.getHeapUsage')
  const { nodes, jsEventListeners } = await devtools.send('Memory.getDOMCounters')
  const timers = await page.evaluate<number>('runningTimers.size')
  const chunks: string[] = []
  devtools.on('HeapProfiler.addHeapSnapshotChunk', ({ chunk }) => chunks.push(chunk))
  await devtools.send('HeapProfiler.takeHeapSnapshot')
  const { code, data } = await readHeap('window', chunks.join(''))
  // While attached, the browser tells the same objects by the same numbers in the next snapshot.
  if (!snapshots) await devtools.detach()
  return {
    memory: usedSize / megabyte,
    'memory, compiled code': code / megabyte,
    'memory, data': data / megabyte,
    nodes,
    listeners: jsEventListeners,
    timers,
  }
}

type HeapSnapshot = { snapshot: { meta: { node_fields: string[]; node_types: [string[]] } }; nodes: number[] }

/**
 * In bytes. The engine compiles a function anew, and larger, when it has run often enough, so its code grows for a long time
 * whatever the program does. The data are all objects, texts and closures; what browser or Node.js hold for themselves is in neither.
 */
async function readHeap(owner: string, text: string): Promise<{ code: number; data: number }> {
  if (snapshots) await writeFile(join(snapshots, `${owner}-${Date.now()}.heapsnapshot`), text)
  const {
    snapshot: { meta },
    nodes,
  } = JSON.parse(text) as HeapSnapshot
  const [typeAt, sizeAt] = ['type', 'self_size'].map((name) => meta.node_fields.indexOf(name)) as [number, number]
  const sums = { code: 0, data: 0 }
  for (let node = 0; node < nodes.length; node += meta.node_fields.length) {
    const type = meta.node_types[0][nodes[node + typeAt]!]
    if (type !== 'native') sums[type === 'code' ? 'code' : 'data'] += nodes[node + sizeAt]!
  }
  return sums
}

/** For the processes of a server. Linux only. */
export class ServerHoldings {
  readonly #folder: string
  readonly #temporary: string
  /** What the server is to be started with. */
  readonly variables: Record<string, string>

  private constructor(folder: string) {
    this.#folder = join(folder, 'processes')
    this.#temporary = join(folder, 'temporary')
    const probe = fileURLToPath(new URL('holdings-probe.cjs', import.meta.url))
    this.variables = { HOLDINGS_FOLDER: this.#folder, TMPDIR: this.#temporary, NODE_OPTIONS: `--require=${probe}` }
  }

  static async in(folder: string): Promise<ServerHoldings> {
    const holdings = new ServerHoldings(folder)
    for (const place of [holdings.#folder, holdings.#temporary]) await mkdir(place, { recursive: true })
    return holdings
  }

  async read(): Promise<Holdings> {
    const processes = await this.findProcesses()
    const found: Holdings = { processes: processes.length, 'temporary files': (await readdir(this.#temporary)).length }
    for (const { pid, command } of processes) {
      const name = /\/(main|agent)\.js$/.exec(command[1] ?? '')?.[1]
      if (!name) continue
      const answer = join(this.#folder, String(pid))
      await writeFile(answer, '')
      process.kill(pid, 'SIGUSR2')
      let text = ''
      while (!text.endsWith('}')) {
        await new Promise((resolve) => setTimeout(resolve, 50))
        text = await readFile(answer, 'utf8')
      }
      const handles = JSON.parse(text) as Record<string, number>
      const owner = name === 'main' ? 'server' : 'agent'
      const { code, data } = await readHeap(owner, await readFile(`${answer}.heapsnapshot`, 'utf8'))
      found[`memory of the ${owner}, compiled code`] = code / megabyte
      found[`memory of the ${owner}, data`] = data / megabyte
      found[`open files of the ${owner}`] = (await readdir(`/proc/${pid}/fd`)).length
      found[`watched folders of the ${owner}`] = await countWatches(pid)
      for (const [kind, count] of Object.entries(handles)) found[`${kind} of the ${owner}`] = count
    }
    return found
  }

  /** Of all processes so far, also those that have ended, in ms. */
  async readProcessorTime(): Promise<number> {
    const usages = await Promise.all((await this.findProcesses()).map(({ pid }) => usageOf(pid)))
    return usages.reduce((sum, { processor, ofEnded }) => sum + (processor || 0) + (ofEnded || 0), 0)
  }

  /** All that descend from the server, whoever their parents are by now. */
  async findProcesses(): Promise<{ pid: number; command: string[] }[]> {
    const pids = (await readdir('/proc')).map(Number).filter((pid) => pid > 0)
    const mark = `HOLDINGS_FOLDER=${this.#folder}`
    const found = await Promise.all(
      pids.map(async (pid) => {
        const [variables, command] = await Promise.all(
          ['environ', 'cmdline'].map((file) => readFile(`/proc/${pid}/${file}`, 'utf8').catch(() => '')),
        )
        return variables!.split('\0').includes(mark) ? [{ pid, command: command!.split('\0') }] : []
      }),
    )
    return found.flat()
  }
}

async function countWatches(pid: number): Promise<number> {
  const folder = `/proc/${pid}/fdinfo`
  const infos = await Promise.all((await readdir(folder)).map((file) => readFile(join(folder, file), 'utf8').catch(() => '')))
  return infos.join('').match(/^inotify /gm)?.length ?? 0
}
