import { stat } from 'node:fs/promises'
import { availableParallelism } from 'node:os'
import { stripVTControlCharacters } from 'node:util'
import { pause } from '../../../src/lib/pause'
import { HttpFailure } from '../../http/failure'
import { follow, withOutputFiles, type RunOptions, type RunResult } from '../../processes/run-program'
import { untilAborted } from '../../processes/until-aborted'
import { boundsOf, findCheckout, type Checkout } from '../checkout'
import { withoutFilters } from './file-programs'
import { startGit, startLastingGit, startQuestion } from './start-git'

// Two ways to git: "ask" only reads, and starts nothing that the repository names; "run" is for changes that somebody has
// asked for. Each comes in two forms: one answers what git prints and rejects with git's own words, the other one is for
// commands whose failure is an answer.

/** `checkout`: the one the folder lies in, where that is known. Looking for it takes as long as a short answer. */
type AskOptions = RunOptions & { checkout?: Checkout }

export async function askGit(folder: string, args: string[], options?: AskOptions): Promise<string> {
  return outputOf(await tryAskGit(folder, args, options))
}

/** `settings`: further ones, by their names. */
type ChangeOptions = RunOptions & { settings?: Readonly<Record<string, string>> }

export async function runGit(folder: string, args: string[], options?: ChangeOptions): Promise<string> {
  return outputOf(await tryGit(folder, args, options))
}

/** In milliseconds. After this time it matters whether the disk still answers. */
const usualReading = 60_000
const diskPatience = 3_000
/** For hundreds of thousands of files, or a slow disk. */
const longestReading = 5 * 60_000

/** These commands look at no file of the working tree, whatever their options. */
const looksAtNoFile = /^(branch|check-ref-format|config|for-each-ref|ls-tree|merge-base|remote|rev-parse|show-ref|symbolic-ref|worktree)$/

/** These commands compare or show files. For others it has to be found out first what they can start. */
const looksAtFiles =
  /^(cat-file|check-attr|check-ignore|diff|diff-files|diff-index|diff-tree|grep|hash-object|log|ls-files|rev-list|show|status)$/

export async function tryAskGit(folder: string, args: string[], options: AskOptions = {}): Promise<RunResult> {
  const [command = ''] = args
  const isPlain = looksAtNoFile.test(command)
  if (!isPlain && !looksAtFiles.test(command)) throw new Error(`Nobody has made sure that "git ${command}" only reads.`)
  return inTurn(folder, options.signal, async () => {
    const { variables } = options
    const limit = options.signal ? null : limitReading(folder)
    const signal = options.signal ?? limit!.signal
    const ask = async () => {
      const checkout = isPlain ? null : (options.checkout ?? (await findCheckout(folder)))
      const settings = await withoutFilters(checkout, signal)
      const details = { settings, variables: isPlain ? variables : { ...boundsOf(checkout), ...variables }, input: options.input }
      // Thousands of changed files take longer through another process than the start does.
      const git = command === 'status' ? startGit(folder, 'read', args, details) : startQuestion(folder, args, details)
      return follow(git, folder, { ...options, signal })
    }
    return limit ? refuseAtEnd(ask(), limit) : ask()
  })
}

type Limit = { signal: AbortSignal; lift(): void }

function limitReading(folder: string): Limit {
  const stop = new AbortController()
  const refuse = (reason: string) => stop.abort(new HttpFailure(504, reason))
  const lookAtDisk = async () => {
    const hasAnswered = await Promise.race([
      stat(folder).then(
        () => true,
        () => true,
      ),
      pause(diskPatience),
    ])
    if (!hasAnswered)
      refuse('Git has not answered for a minute, and neither does the disk that this folder lies on. Try again when it can be reached.')
  }
  const timers = [setTimeout(() => void lookAtDisk(), usualReading), setTimeout(() => refuse(tooLarge), longestReading)]
  for (const timer of timers) timer.unref()
  return { signal: stop.signal, lift: () => timers.forEach((timer) => clearTimeout(timer)) }
}

const tooLarge =
  'Git has looked through this folder for five minutes and is not done. Run "git config core.untrackedCache true" and then "git status" ' +
  'here in a terminal: git then remembers what it has seen, and is much quicker from then on.'

/** A git that waits for a disk that is gone can't even be killed. */
function refuseAtEnd(answer: Promise<RunResult>, { signal, lift }: Limit): Promise<RunResult> {
  void answer.then(lift, lift)
  return untilAborted(answer, signal)
}

/** Nothing ever asks for a password or opens an editor. */
export async function tryGit(folder: string, args: string[], options: ChangeOptions = {}): Promise<RunResult> {
  const { variables, settings } = options
  if (!options.outlivesServer) return follow(startGit(folder, 'change', args, { variables, settings }), folder, options)
  return withOutputFiles((files) => follow(startLastingGit(folder, args, { variables, settings }, files), folder, options))
}

function outputOf(result: RunResult): string {
  if (!result.isFine) throw refusal(result, describeMessages(result.messages) || 'Git failed.')
  return result.output
}

/** Git has its reasons, and they lie in the repository or in what was asked for. Only one that was ended from outside is the server's failure. */
export function refusal({ code }: Pick<RunResult, 'code'>, reason: string, fields?: Record<string, unknown>): HttpFailure {
  return new HttpFailure(code === null ? 500 : 409, reason, fields)
}

/** A window may ask about hundreds of repositories at once. Everything else on this machine goes on meanwhile. */
const sideBySide = Math.max(2, Math.min(6, availableParallelism() - 1))
/** In milliseconds. Who takes longer may wait for a disk that never answers, and keeps nobody else from his turn. */
const longestTurn = 3_000
type Waiting = { folder: string; begin: () => void }
const waiting: Waiting[] = []
let asked = 0
/** How many questions have outlasted their turn, by folder. */
const overdue = new Map<string, number>()

async function inTurn<Result>(folder: string, signal: AbortSignal | undefined, ask: () => Promise<Result>): Promise<Result> {
  signal?.throwIfAborted()
  await new Promise<void>((resolve, reject) => {
    const leave = () => {
      waiting.splice(waiting.indexOf(place), 1)
      reject(signal!.reason as Error)
    }
    const begin = () => {
      signal?.removeEventListener('abort', leave)
      resolve()
    }
    const place: Waiting = { folder, begin }
    signal?.addEventListener('abort', leave)
    waiting.push(place)
    letIn()
  })
  let isOverdue = false
  const timer = setTimeout(() => {
    isOverdue = true
    countOverdue(folder, 1)
    asked -= 1
    letIn()
  }, longestTurn)
  try {
    return await ask()
  } finally {
    clearTimeout(timer)
    if (isOverdue) countOverdue(folder, -1)
    else asked -= 1
    letIn()
  }
}

function countOverdue(folder: string, change: number): void {
  const count = (overdue.get(folder) ?? 0) + change
  if (count > 0) overdue.set(folder, count)
  else overdue.delete(folder)
}

function letIn(): void {
  while (asked < sideBySide) {
    const index = waiting.findIndex(({ folder }) => (overdue.get(folder) ?? 0) < sideBySide)
    if (index < 0) return
    const [next] = waiting.splice(index, 1)
    asked += 1
    next!.begin()
  }
}

/** What ssh says when a host shows another key than the one that it is known by. */
export const changedHost = /HAS CHANGED|has changed and you have requested strict/

export const missingSsh = 'There is no ssh on the server’s machine. Install it, or use an address that begins with https://.'

/** Follows every failure of its kind, whatever the reason. */
const chatter = new RegExp(
  [
    '^Please make sure you have the correct access rights',
    '^and the repository exists',
    '^unable to fork',
    '^warning: lazy fetching disabled',
    '^Failed to clone .* (Retry scheduled|aborting)',
    // Of the clone that the failure came after.
    '^done\\.$',
  ].join('|'),
)

const damagedIndex =
  'The index of this repository is damaged. Delete the file "index" in its git folder, then run "git reset" in a terminal. Your files stay as they are.'

/** Whoever only reads gets nothing from a remote: that could start what the repository names. */
export const missingObjects =
  'This clone has left older files with its remote. To get them all, run "git fetch --refetch --no-filter" here in a terminal.'

const missingLfs =
  'This repository keeps large files with Git LFS, and the server doesn’t find that. Install it on the server’s machine, or start the server with its folder in the PATH.'

/** The last lines, or as many as fit where they are shown, without those of progress and without credentials. */
export function describeMessages(messages: string, mostLines = 12): string {
  // What git says after that is about another end that hung up.
  if (/git-lfs: (command )?not found$/m.test(messages)) return missingLfs
  // Hooks write for a terminal.
  return stripVTControlCharacters(messages)
    .split('\n')
    .map((line) =>
      line
        .trimEnd()
        .split('\r')
        .at(-1)!
        .replace(/^(fatal|error): /, '')
        .replace(/^cannot run ssh: .*/, missingSsh)
        .replace(/^index file corrupt$|^.*: index file smaller than expected$/, damagedIndex)
        .replace(/^could not fetch \w+ from promisor remote$/, missingObjects),
    )
    .filter(
      (line) =>
        line &&
        !chatter.test(line) &&
        !/^(remote: )?(Cloning into|Preparing worktree|Delta compression|[\w ]+: +\d+% \(|Enumerating objects|Total \d)/.test(line),
    )
    .slice(-mostLines)
    .join('\n')
    .replace(/\b([a-z][\w+.-]*:\/\/)[^\s/]*@/gi, '$1')
}

/** Whether a remote turned the caller away, or could not be reached at all. */
export function remoteFailureOf(messages: string): 'access' | 'network' | null {
  const refusal =
    /Authentication failed|could not read (Username|Password)|Permission denied \(|Permission to \S+ denied|Host key verification|error: 40[13]/i
  const silence =
    /Could not resolve|Failed to connect|Connection (refused|timed out|reset|closed)|unreachable|CONNECT tunnel|RPC failed; curl|early EOF/i
  return refusal.test(messages) ? 'access' : silence.test(messages) ? 'network' : null
}
