import { readdir, readFile, readlink } from 'node:fs/promises'
import { runProgram } from '../processes/run-program'

/**
 * The ports at which programs of this user can be reached on their own machine, this one left out. Null where the machine
 * doesn't tell.
 */
export async function listListeningPorts(): Promise<number[] | null> {
  if (process.platform === 'linux') return readKernelTables()
  if (process.platform === 'win32') return readWindowsTable()
  const { output, isMissing } = await runProgram('lsof', ['-nP', '-a', '-iTCP', '-sTCP:LISTEN', '-u', String(process.getuid!()), '-Fpn'], {
    longest: 3_000,
  })
  return isMissing ? null : readOpenFiles(output, process.pid)
}

async function readWindowsTable(): Promise<number[] | null> {
  const { output, isFine } = await runProgram('netstat', ['-ano'], { longest: 3_000 })
  return isFine ? readNetstat(output, process.pid) : null
}

/** What `netstat -ano` prints. The word for a port that is listened to is in the language of the system; nothing is at its other end. */
export function readNetstat(output: string, ownProcess: number): number[] {
  const ports = output.split('\n').flatMap((line) => {
    const [protocol, local = '', remote = '', ...rest] = line.trim().split(/\s+/)
    const port = /^(?:0\.0\.0\.0|127\.0\.0\.1|\[::1?\]):(\d+)$/.exec(local)?.[1]
    const isListening = protocol === 'TCP' && /^(?:0\.0\.0\.0|\[::\]):0$/.test(remote)
    return port && isListening && Number(rest.at(-1)) !== ownProcess ? Number(port) : []
  })
  return [...new Set(ports)].toSorted(isSorted)
}

const isSorted = (one: number, other: number) => one - other

/** What `lsof -Fpn` prints: a line with the process, then one for each of its ports. */
export function readOpenFiles(output: string, ownProcess: number): number[] {
  let owner = 0
  const ports = output.split('\n').flatMap((line) => {
    if (line.startsWith('p')) owner = Number(line.slice(1))
    const port = /^n(?:\*|127\.0\.0\.1|\[::1?\]):(\d+)$/.exec(line)?.[1]
    return port && owner !== ownProcess ? Number(port) : []
  })
  return [...new Set(ports)].toSorted(isSorted)
}

async function readKernelTables(): Promise<number[]> {
  const [own, tables] = await Promise.all([listOwnSockets(), readSocketTables()])
  return [...new Set(tables.flatMap((table) => readKernelTable(table, { user: process.getuid!(), own })))].toSorted(isSorted)
}

export const readSocketTables = () => Promise.all(['tcp', 'tcp6'].map((name) => readFile(`/proc/net/${name}`, 'utf8').catch(() => '')))

const listOwnSockets = async () => new Set(await listSocketsOf('self'))

/** By the number that the tables have for each. Empty for a process of somebody else. */
export async function listSocketsOf(process: string): Promise<string[]> {
  const files = await readdir(`/proc/${process}/fd`).catch(() => [])
  const targets = await Promise.all(files.map((file) => readlink(`/proc/${process}/fd/${file}`).catch(() => '')))
  return targets.flatMap((target) => /^socket:\[(\d+)\]$/.exec(target)?.[1] ?? [])
}

const listening = '0A'
/** All addresses, and the machine's own, in IPv4 and IPv6. The kernel writes each group of four bytes backwards. */
const reachable = /^(0{8}|0100007F|0{32}|0{24}01000000|0{16}FFFF00000100007F)$/

export function readKernelTable(table: string, { user, own }: { user: number; own: ReadonlySet<string> }): number[] {
  return listListeners(table).flatMap((socket) => (socket.user === user && !own.has(socket.inode) ? socket.port : []))
}

export function listListeners(table: string): { port: number; user: number; inode: string }[] {
  return table
    .split('\n')
    .slice(1)
    .flatMap((line) => {
      const [, local = '', , state, , , , uid, , inode = ''] = line.trim().split(/\s+/)
      const [address = '', port = ''] = local.split(':')
      return state === listening && reachable.test(address) ? { port: Number.parseInt(port, 16), user: Number(uid), inode } : []
    })
}
