import { execFile } from 'node:child_process'

export type GitResult = { code: number; stdout: string; stderr: string }

const largestAnswer = 64 * 1024 * 1024

/**
 * Runs git in a folder. Nothing a repository's own configuration names is started by it, and it never asks for a
 * password. Rejects only when the signal aborts; without git or without the folder it answers a code above 1.
 */
export function git(cwd: string, args: string[], signal?: AbortSignal): Promise<GitResult> {
  const safe = ['-c', 'core.fsmonitor=false', '-c', 'core.quotePath=false', '-c', 'core.hooksPath=/dev/null', '--literal-pathspecs']
  return run(cwd, [...safe, ...args], signal)
}

/** The same with patterns in its paths. */
export function gitWithPatterns(cwd: string, args: string[], signal?: AbortSignal): Promise<GitResult> {
  return run(cwd, ['-c', 'core.fsmonitor=false', '-c', 'core.quotePath=false', ...args], signal)
}

function run(cwd: string, args: string[], signal?: AbortSignal): Promise<GitResult> {
  return new Promise((resolve, reject) => {
    execFile('git', args, { cwd, signal, env: gitEnvironment(), maxBuffer: largestAnswer, encoding: 'utf8' }, (error, stdout, stderr) => {
      if (signal?.aborted) return reject(signal.reason)
      if (!error) return resolve({ code: 0, stdout, stderr })
      if (typeof error.code === 'number') return resolve({ code: error.code, stdout, stderr })
      // An answer too long to hold is used as far as it goes.
      const isCut = (error as NodeJS.ErrnoException).code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER'
      resolve(isCut ? { code: 0, stdout, stderr } : { code: 127, stdout: '', stderr: `fatal: git cannot be started in ${cwd}` })
    })
  })
}

/** Variables of a surrounding git command, such as a hook that runs the tests, would point at another repository. */
function gitEnvironment(): NodeJS.ProcessEnv {
  const own = Object.entries(process.env).filter(([name]) => !name.startsWith('GIT_') || name.startsWith('GIT_CONFIG'))
  return { ...Object.fromEntries(own), GIT_TERMINAL_PROMPT: '0', GIT_OPTIONAL_LOCKS: '0', LC_ALL: 'C' }
}
