import { execFile } from 'node:child_process'

export type SnapshotGit = {
  /** Where objects lie, and the index of one folder. */
  store: string
  index: string
  folder: string
}

export class TookTooLong extends Error {}

const largestAnswer = 256 * 1024 * 1024

// The user's and the system's configuration stay out: no filter, hook or watcher of theirs runs, and bytes stay as they are.
const settings = {
  'core.autocrlf': 'false',
  'core.fsmonitor': 'false',
  'core.hooksPath': '/dev/null',
  'core.looseCompression': '1',
  'core.quotePath': 'false',
  'core.symlinks': 'true',
  'advice.addEmbeddedRepo': 'false',
  'gc.auto': '0',
}

/** Runs git on the agent's own object store with `folder` as its working tree. Rejects with git's complaint. */
export function runSnapshotGit(
  place: SnapshotGit,
  args: string[],
  options: { input?: string; timeout?: number; allowedCodes?: number[]; pathPatterns?: boolean } = {},
): Promise<string> {
  const configuration = Object.entries(settings).flatMap(([name, value]) => ['-c', `${name}=${value}`])
  const outer = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_'))
  const env = {
    ...Object.fromEntries(outer),
    GIT_DIR: place.store,
    GIT_WORK_TREE: place.folder,
    GIT_INDEX_FILE: place.index,
    GIT_CONFIG_GLOBAL: '/dev/null',
    GIT_CONFIG_NOSYSTEM: '1',
    GIT_LITERAL_PATHSPECS: options.pathPatterns ? '0' : '1',
    LC_ALL: 'C',
  }
  return new Promise((resolve, reject) => {
    const child = execFile(
      'git',
      [...configuration, ...args],
      { cwd: place.folder, env, encoding: 'utf8', maxBuffer: largestAnswer, timeout: options.timeout },
      (error, stdout, stderr) => {
        const code = typeof error?.code === 'number' ? error.code : null
        if (!error || (code !== null && options.allowedCodes?.includes(code))) return resolve(stdout)
        reject(error.killed ? new TookTooLong(`git ${args[0]} took too long`) : new Error(stderr.trim() || error.message))
      },
    )
    // A git that is gone before it has read its input is reported by its exit already.
    child.stdin?.on('error', () => {})
    child.stdin?.end(options.input ?? '')
  })
}
