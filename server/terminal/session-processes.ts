import { execFileSync } from 'node:child_process'
import { readdirSync, readFileSync } from 'node:fs'

type SessionProcess = { pid: number; name: string }

/**
 * What a terminal's first program has started and is still there, also in the background. A program that has left the
 * terminal on purpose, like a server that puts itself in the background, is none of them.
 */
export function listSessionProcesses(first: number): SessionProcess[] {
  try {
    if (process.platform === 'linux') return readProcessFiles(first)
    return process.platform === 'win32' ? [] : askForDescendants(first)
  } catch {
    return []
  }
}

type ProcessFile = { name: string; state?: string; session: number; start?: string }

function readProcessFile(pid: number): ProcessFile {
  const text = readFileSync(`/proc/${pid}/stat`, 'utf8')
  // The name may hold spaces and brackets.
  const end = text.lastIndexOf(')')
  const words = text.slice(end + 2).split(' ')
  return { name: text.slice(text.indexOf('(') + 1, end), state: words[0], session: Number(words[3]), start: words[19] }
}

function readProcessFiles(first: number): SessionProcess[] {
  return readdirSync('/proc').flatMap((entry) => {
    const pid = Number(entry)
    if (!Number.isInteger(pid) || pid === first) return []
    try {
      const { name, state, session } = readProcessFile(pid)
      return session === first && state !== 'Z' ? [{ pid, name }] : []
    } catch {
      // The process has ended meanwhile.
      return []
    }
  })
}

function askForDescendants(first: number): SessionProcess[] {
  const all = execFileSync('ps', ['-A', '-o', 'pid=,ppid=,comm='], { encoding: 'utf8' })
    .split('\n')
    .flatMap((line) => {
      const [, pid, parent, path = ''] = /^\s*(\d+)\s+(\d+)\s+(.*)$/.exec(line) ?? []
      return pid ? [{ pid: Number(pid), parent: Number(parent), name: path.split('/').at(-1)! }] : []
    })
  const below = (parent: number): SessionProcess[] =>
    all.filter((entry) => entry.parent === parent).flatMap(({ pid, name }) => [{ pid, name }, ...below(pid)])
  return below(first)
}

/** When a process began. That tells it from others that get its number. Null: it has ended. */
export function readStartOf(pid: number): string | null {
  try {
    if (process.platform !== 'linux') return execFileSync('ps', ['-o', 'lstart=', '-p', String(pid)], { encoding: 'utf8' }).trim() || null
    const { state, start = null } = readProcessFile(pid)
    return state === 'Z' ? null : start
  } catch {
    return null
  }
}

export function signalProcess(pid: number, signal: NodeJS.Signals): void {
  try {
    process.kill(pid, signal)
  } catch {
    // The process has ended by itself.
  }
}

export function isRunning(pid: number): boolean {
  try {
    return process.kill(pid, 0)
  } catch (error) {
    // The process may be another user's by now, as with sudo.
    return (error as NodeJS.ErrnoException).code === 'EPERM'
  }
}
