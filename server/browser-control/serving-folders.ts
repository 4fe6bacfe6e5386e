import { readdir, readlink } from 'node:fs/promises'
import { homedir } from 'node:os'
import { runProgram } from '../processes/run-program'
import { listListeners, listSocketsOf, readSocketTables } from './listening-ports'

/**
 * By port: the folder in which the program works that listens there. It tells apart the servers of several checkouts, whoever has started
 * them. Windows doesn't tell it.
 */
export async function findServingFolders(): Promise<ReadonlyMap<number, string>> {
  if (process.platform === 'linux') return readProcesses()
  if (process.platform === 'win32') return new Map()
  const { output } = await runProgram('lsof', ['-nP', '-d', 'cwd', '-iTCP', '-sTCP:LISTEN', '-Fpn'], { longest: 3_000 })
  return readFoldersAndPorts(output)
}

/** What `lsof -Fpn` prints: a line with the process, then its folder, then one line for each of its ports. */
export function readFoldersAndPorts(output: string): ReadonlyMap<number, string> {
  const folders = new Map<number, string>()
  let folder = ''
  for (const line of output.split('\n')) {
    const port = Number(/^n[^/]*:(\d+)$/.exec(line)?.[1])
    if (line.startsWith('p')) folder = ''
    else if (line.startsWith('n/')) folder = line.slice(1)
    else if (port && folder) folders.set(port, folder)
  }
  return folders
}

/** Most programs of a desktop work nowhere in particular, and have thousands of open files, which needn't be looked at. */
const commonFolders = ['/', homedir()]

/** Who listens where, as the last look has found it. Each socket has a number of its own. */
let latest: { sockets: string; folders: ReadonlyMap<number, string> } | undefined

async function readProcesses(): Promise<ReadonlyMap<number, string>> {
  const ports = new Map((await readSocketTables()).flatMap(listListeners).map(({ inode, port }) => [inode, port]))
  const sockets = [...ports.keys()].join(' ')
  if (latest?.sockets === sockets) return latest.folders
  const folders = new Map<number, string>()
  const look = async (id: string) => {
    const folder = await readlink(`/proc/${id}/cwd`).catch(() => '/')
    if (commonFolders.includes(folder)) return
    for (const inode of await listSocketsOf(id)) if (ports.has(inode)) folders.set(ports.get(inode)!, folder)
  }
  await Promise.all((await readdir('/proc')).filter((name) => /^\d+$/.test(name)).map(look))
  latest = { sockets, folders }
  return folders
}
