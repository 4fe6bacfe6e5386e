import type { Duplex } from 'node:stream'
import type { DevServer } from '../../src/contract/browser-control'
import { listListeningPorts } from './listening-ports'

/** Every new page asks, and goes on asking. */
const keptFor = 2_000
/** A program that doesn't speak HTTP may be one that is still starting. */
const askedAgainAfter = 10_000
const longestProbe = 1_000
/**
 * Above it systems choose ports by themselves. Who listens there waits for a certain program, and some for a single request, as does a
 * sign-in in the browser: asking would use it up.
 */
const lastChosenPort = 32_767

const noFolders = async (): Promise<ReadonlyMap<number, string>> => new Map()

/**
 * Finds the programs on this machine that answer in a browser. Each is asked once for as long as it runs: many write down every
 * request. Null: the machine doesn't tell.
 */
export function createDevServerSearch(
  ownPorts: () => readonly (number | null)[],
  { listPorts = listListeningPorts, answers = answersHttp, findFolders = noFolders } = {},
): () => Promise<DevServer[] | null> {
  /** By port: whether it answers, and when it was asked. */
  let known = new Map<number, { isWeb: boolean; askedAt: number }>()
  let latest: { at: number; servers: Promise<DevServer[] | null> } | undefined

  async function search(): Promise<DevServer[] | null> {
    const ports = (await listPorts())?.filter((port) => port <= lastChosenPort && !ownPorts().includes(port))
    if (!ports) return null
    const asked = await Promise.all(
      ports.map(async (port) => {
        const before = known.get(port)
        const isKnown = before && (before.isWeb || Date.now() - before.askedAt < askedAgainAfter)
        return [port, isKnown ? before : { isWeb: await answers(port), askedAt: Date.now() }] as const
      }),
    )
    known = new Map(asked)
    const found = asked.flatMap(([port, { isWeb }]) => (isWeb ? port : []))
    if (found.length === 0) return []
    // Anew each time: another program may have taken the port meanwhile.
    const folders = await findFolders().catch(noFolders)
    return found.map((port) => ({ url: `http://localhost:${port}`, port, folder: folders.get(port) }))
  }

  return () => {
    if (!latest || Date.now() - latest.at > keptFor) latest = { at: Date.now(), servers: search() }
    return latest.servers
  }
}

async function answersHttp(port: number): Promise<boolean> {
  try {
    const response = await fetch(`http://localhost:${port}/`, {
      redirect: 'manual',
      signal: AbortSignal.timeout(longestProbe),
      headers: { accept: 'text/html' },
    })
    await response.body?.cancel()
    return true
  } catch {
    return false
  }
}

/** The same where no address leads to the program. */
export async function answersOn(program: Duplex, port: number): Promise<boolean> {
  const answer = new Promise<string>((resolve) => {
    program
      .once('data', (data: Buffer) => resolve(data.toString('latin1')))
      .on('error', () => resolve(''))
      .on('close', () => resolve(''))
    setTimeout(resolve, longestProbe, '')
  })
  program.write(Buffer.from(`GET / HTTP/1.1\r\nHost: localhost:${port}\r\nAccept: text/html\r\nConnection: close\r\n\r\n`))
  const text = await answer
  program.destroy()
  return /^HTTP\/1\.\d \d{3}/.test(text)
}
