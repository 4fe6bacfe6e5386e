import { spawn, type ChildProcess } from 'node:child_process'
import { existsSync } from 'node:fs'
import { gitEnvironment, harmlessGit } from '../files/git'
import { HttpFailure } from '../http/failure'

export type RunOptions = {
  /** Ends the program, and all it has started. */
  signal?: AbortSignal
  /** What it says beside its result, piece by piece. */
  onMessage?: (text: string) => void
  variables?: Record<string, string>
}

export type RunResult = { isFine: boolean; output: string; messages: string }

/** Of what a program says beside its result only the end is kept. */
const longestMessages = 16_000

/** What git prints. Rejects with git's own words. */
export async function runGit(folder: string, args: string[], options?: RunOptions): Promise<string> {
  const { isFine, output, messages } = await tryGit(folder, args, options)
  if (!isFine) throw new HttpFailure(500, describeMessages(messages) || 'Git failed.')
  return output
}

/** For commands whose failure is an answer. Nothing ever asks for a password or opens an editor. */
export async function tryGit(folder: string, args: string[], options: RunOptions = {}): Promise<RunResult> {
  if (args.some((text) => text.includes('\0'))) throw new HttpFailure(400, 'This name cannot be used.')
  const env = { ...gitEnvironment(), GIT_EDITOR: 'true', ...options.variables }
  return follow(spawn('git', [...harmlessGit, ...args], { ...ownGroup(folder), env }), folder, options)
}

/** A command line of the user's. Everything it prints counts as its messages. */
export function tryShell(folder: string, command: string, options: RunOptions): Promise<RunResult> {
  const env = { ...withoutOwnVariables(), ...options.variables }
  return follow(spawn(command, { ...ownGroup(folder), env, shell: true }), folder, options, true)
}

/** The server's own variables hold secrets, and its port is taken. */
function withoutOwnVariables(): NodeJS.ProcessEnv {
  return Object.fromEntries(Object.entries(process.env).filter(([name]) => !/^(MORVALEN_.*|OPENCODE_URL|PORT|HOST)$/.test(name)))
}

/** In a group of its own a program has no terminal to ask on, and can be ended with its children. */
function ownGroup(cwd: string) {
  return { cwd, detached: process.platform !== 'win32', windowsHide: true, stdio: ['ignore', 'pipe', 'pipe'] as ['ignore', 'pipe', 'pipe'] }
}

const running = new Set<ChildProcess>()
process.on('exit', () => running.forEach(end))

function end(child: ChildProcess): void {
  try {
    if (process.platform === 'win32' || !child.pid) child.kill()
    else process.kill(-child.pid)
  } catch {
    // It has ended by itself.
  }
}

function follow(child: ChildProcess, folder: string, { signal, onMessage }: RunOptions, isShell = false): Promise<RunResult> {
  let [output, messages] = ['', '']
  const hear = (text: string) => {
    messages = (messages + text).slice(-longestMessages)
    onMessage?.(text)
  }
  child.stdout?.setEncoding('utf8').on('data', isShell ? hear : (text: string) => (output += text))
  child.stderr?.setEncoding('utf8').on('data', hear)
  const abort = () => end(child)
  running.add(child)
  signal?.addEventListener('abort', abort)
  if (signal?.aborted) abort()
  return new Promise<RunResult>((resolve, reject) => {
    child.on('error', () => {
      if (existsSync(folder)) reject(new HttpFailure(500, 'Git is not installed on this machine.'))
      else reject(new HttpFailure(404, 'This folder does not exist.'))
    })
    const finish = (code: number | null) => resolve({ isFine: code === 0, output, messages })
    child.on('close', finish)
    // What a command line leaves running in the background keeps its pipes open for good.
    if (isShell) child.on('exit', (code) => setTimeout(finish, 200, code))
  }).finally(() => {
    running.delete(child)
    signal?.removeEventListener('abort', abort)
  })
}

/** The last lines, without those of progress and without credentials. */
export function describeMessages(messages: string): string {
  return messages
    .split('\n')
    .map((line) => line.trimEnd().split('\r').at(-1)!.replace(/^(fatal|error): /, ''))
    .filter((line) => line && !/^(remote: )?(Cloning into|Preparing worktree|[\w ]+: +\d+% \(|Enumerating objects|Total \d)/.test(line))
    .slice(-12)
    .join('\n')
    .replace(/\b([a-z][\w+.-]*:\/\/)[^\s/]*@/gi, '$1')
}

/** Whether a remote turned the caller away, or could not be reached at all. */
export function remoteFailureOf(messages: string): 'access' | 'network' | null {
  const refusal = /Authentication failed|could not read (Username|Password)|Permission denied \(|Host key verification|error: 40[13]/i
  const silence = /Could not resolve|Failed to connect|Connection (refused|timed out|reset)|unreachable|CONNECT tunnel/i
  return refusal.test(messages) ? 'access' : silence.test(messages) ? 'network' : null
}
