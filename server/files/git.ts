import { execFile } from 'node:child_process'

/** Settings of a repository may name programs to run. Reading must not start them. */
export const harmlessGit = ['-c', 'core.fsmonitor=false', '-c', 'core.quotePath=false']

/** English messages, text as UTF-8, and no repository but that of the folder: a variable may name another one. */
export function gitEnvironment(): NodeJS.ProcessEnv {
  const inherited = Object.entries(process.env).filter(([name]) => !/^GIT_(DIR|WORK_TREE|INDEX_FILE|PREFIX|COMMON_DIR|NAMESPACE)$/.test(name))
  return { ...Object.fromEntries(inherited), LC_ALL: 'C.UTF-8', GIT_OPTIONAL_LOCKS: '0', GIT_TERMINAL_PROMPT: '0' }
}

/** What git prints in this folder, or null when it fails: no repository, no git, too slow. */
export function askGit(folder: string, args: string[], { input = '', timeout = 5_000 } = {}): Promise<string | null> {
  return new Promise((resolve) => {
    const options = { cwd: folder, env: gitEnvironment(), timeout, maxBuffer: 256 * 1024 * 1024, windowsHide: true }
    const child = execFile('git', [...harmlessGit, ...args], options, (error, output) => {
      // 1 is git's way to say "none".
      resolve(error && error.code !== 1 ? null : output)
    })
    // A git that ended before it read everything closes the pipe.
    child.stdin?.on('error', () => {})
    child.stdin?.end(input)
  })
}
