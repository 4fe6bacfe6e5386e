import { existsSync } from 'node:fs'
import { join, resolve } from 'node:path'
import type { GitFailureCode } from '../../../src/contract/git-changes'
import { oneAtATimeByKey } from '../../../src/lib/in-turn'
import { pause } from '../../../src/lib/pause'
import { HttpFailure } from '../../http/failure'
import { follow, longestMessages, type RunOptions, type RunResult } from '../../processes/run-program'
import { readRegularFile } from '../../storage/regular-file'
import { findCheckout, type Checkout } from '../checkout'
import { describeMessages, refusal, tryGit } from './run-git'
import { startQuestion } from './start-git'

const inTurn = oneAtATimeByKey()
const underWay = new Map<string, AbortController>()

/**
 * One change of a checkout at a time: git locks its index. Other checkouts of the repository go on, as a hook may hang.
 * `signal` is for all that the change starts.
 */
export function changeCheckout<Result>({ ownData }: Checkout, change: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
  return inTurn(ownData, () => {
    const stop = new AbortController()
    underWay.set(ownData, stop)
    return change(stop.signal).finally(() => underWay.delete(ownData))
  })
}

/** Where files are only put in their place: a hook that fails after that would have git fail, too. */
export const withoutHooks = ['-c', 'core.hooksPath=/dev/null'] as const

/** Whether all files of a new checkout are there, although git has failed: a hook may have, as that of Git LFS where this is missing. */
export async function isCheckedOut(root: string, signal?: AbortSignal): Promise<boolean> {
  if (signal?.aborted || !existsSync(join(root, '.git'))) return false
  return (await tryGit(root, ['diff', '--quiet', 'HEAD', '--'], { signal })).isFine
}

/** Ends the change that is under way. Those that wait behind it go on. */
export function stopChange({ ownData }: Checkout): void {
  underWay.get(ownData)?.abort()
}

/**
 * Many have git go on into submodules everywhere. At one that this checkout hasn't got yet it fails halfway through a switch or a reset, and
 * leaves a folder there which it can't read from then on. So it hears that nobody wants those; the others go along.
 */
async function findSettings(root: string, args: readonly string[]): Promise<Record<string, string>> {
  const checkout = await findCheckout(root).catch(() => null)
  const read = (place: string) => readRegularFile(place).then(String, () => '')
  let known = checkout ? await read(join(checkout.sharedData, 'config')) : ''
  if (!checkout || !known.includes('[submodule')) return {}
  const ask = async (question: string[], input = '') => (await follow(startQuestion(root, question, { input }), root, {})).output
  // Hooks hear it, too, and some fetch what is missing.
  if ((await ask(['config', '--type=bool', '--get', 'submodule.recurse'])).trim() !== 'true') return {}
  // Cloned with all submodules, also those count that only the other branch has.
  if (known.includes('[submodule]')) {
    const input = args.map((name) => `${name.replaceAll('\n', ' ')}:.gitmodules\n`).join('')
    known += await ask(['cat-file', '--batch'], input)
  }
  const names = [...known.matchAll(/^\s*\[submodule "((?:\\.|[^"\\\n])+)"\]/gm)].map(([, name = '']) => name.replace(/\\(.)/g, '$1'))
  const isThere = (name: string) =>
    [join(checkout.ownData, 'modules', name), join(root, name, '.git')].some((data) => existsSync(join(data, 'HEAD')))
  return Object.fromEntries(names.filter((name) => !isThere(name)).map((name) => [`submodule.${name}.active`, 'false']))
}

/** An agent, an editor or a terminal holds the index for a moment only. */
const patience = 2_000

/**
 * For a command whose failure is an answer. Paths stand for themselves, whatever letters they hold. It ends its work also when
 * the server stops.
 */
export async function tryChange(root: string, wanted: string[], options: RunOptions = {}): Promise<RunResult> {
  const variables = { GIT_LITERAL_PATHSPECS: '1', ...options.variables }
  const settings = await findSettings(root, wanted)
  let args = wanted
  let isStored = false
  for (const begin = Date.now(); ;) {
    const result = await tryGit(root, args, { ...options, variables, settings, outlivesServer: true })
    // Git takes this merge for begun. Whoever finished it would undo what the other side has done.
    if (args[0] === 'merge' && !result.isFine && unwritable.test(result.messages)) await tryGit(root, ['merge', '--quit'], { variables })
    if (result.isFine || !isLocked(args, result) || Date.now() - begin > patience) return result
    await pause(150)
    // All changes are in the stash, and the new files are gone already. Another stash would hold only the rest of them.
    isStored ||= args[0] === 'stash' && /^Saved working directory/m.test(result.output)
    if (isStored) {
      // Whoever holds the index may be about to add files, which would be lost.
      const lock = resolve(root, (await tryGit(root, ['rev-parse', '--git-path', 'index.lock'])).output.trim())
      while (existsSync(lock) && Date.now() - begin < patience) await pause(20)
      const isAll = (await tryGit(root, ['diff', '--quiet', '--ignore-submodules', 'refs/stash', '--'])).isFine
      args = isAll ? ['reset', '--hard', '--quiet', '--no-recurse-submodules'] : wanted
    }
  }
}

/** For hundreds of thousands of files, or a slow disk. But a filter may hang, and has to end some time. */
const longestWriting = 5 * 60_000

/**
 * For a command that brings other files here: ended halfway it would leave a mixture, which looks like work of the user. So a stop waits
 * while git holds the index, which it does until all are written. Hooks run after that.
 */
export async function tryReplacingFiles(
  { root, ownData }: Checkout,
  args: string[],
  signal: AbortSignal | undefined,
  options?: Pick<RunOptions, 'variables' | 'onStart'>,
): Promise<RunResult> {
  const stop = new AbortController()
  const end = async () => {
    const begin = Date.now()
    // It may be about to take it, and goes to the new commit after that.
    for (let free = 0; free < 5 && Date.now() - begin < longestWriting; free += 1) {
      if (existsSync(join(ownData, 'index.lock'))) free = 0
      await pause(100)
    }
    stop.abort()
  }
  if (signal?.aborted) return { isFine: false, code: null, output: '', messages: '' }
  signal?.addEventListener('abort', end, { once: true })
  return tryChange(root, args, { ...options, signal: stop.signal }).finally(() => signal?.removeEventListener('abort', end))
}

/** Stashing fails without a word when another program holds the index. */
function isLocked([command]: string[], { code, messages, output }: RunResult): boolean {
  return codeOf(messages) === 'locked' || (command === 'stash' && code === 1 && messages + output === '')
}

/** What a merge says when another program holds the index at its beginning. */
const unwritable = /\bUnable to write index\.$/m

/** Answers what git prints; else fails with its own words and the code that the window knows. */
export async function runChange(root: string, args: string[], options: RunOptions = {}): Promise<string> {
  const result = await tryChange(root, args, options)
  if (!result.isFine) throw gitFailure(result, options.signal)
  return result.output
}

export function gitFailure(result: RunResult, signal?: AbortSignal): HttpFailure {
  if (signal?.aborted) return new HttpFailure(409, 'It was stopped.', { code: 'stopped' })
  const { output, messages } = result
  const code = codeOf(`${messages}\n${output}`)
  // Git would send people to a terminal.
  const known =
    code === 'no-identity' && 'Git knows no name and email address to commit with. Choose who commits here at the top of the git panel.'
  // A hook may have found fault with many files, and says all of it only once.
  const tell = (text: string) => describeMessages(text.length < longestMessages ? text : text.replace(/^.*/, '…'), Infinity)
  const words = tell(messages) || tell(output) || 'Git refused without a reason. Perhaps a hook of this repository did.'
  const text = known || [words, findAdvice(words)].filter(Boolean).join('\n\n')
  return refusal(result, text, code && { code })
}

/** Nobody can answer a question here. */
function findAdvice(words: string): string | false {
  if (/gpg failed to sign/.test(words)) {
    return 'Commits are signed here. If the key asks for its passphrase, sign something in a terminal first, then try again.'
  }
  // Git has kept no message for the commit that it could not make.
  if (/could not read log file '.*rebase-merge\/message'/.test(words)) {
    return 'This rebase was stopped in the middle of a commit, and git cannot go on with it. Abort it, then begin again.'
  }
  if (/not uptodate\. Cannot merge/.test(words)) {
    return 'This file was changed meanwhile, and going back would lose that. Copy or discard its changes, then abort again.'
  }
  if (unwritable.test(words)) {
    return 'Another program may be changing this repository. Try again. If none does, delete the file "index.lock" in its git folder.'
  }
  return /\/dev\/tty/.test(words) && 'A hook of this repository wants to ask something. Do this in a terminal, where you can answer.'
}

const signs: readonly (readonly [GitFailureCode, RegExp])[] = [
  ['locked', /\.lock': File exists|could not lock config file|Another git process seems to be running|Unable to write index\.$/m],
  // Alone, it means the same: whatever else keeps git from putting changes away has words of its own.
  ['locked', /^fatal: Cannot autostash\s*$/],
  ['no-identity', /Please tell me who you are|empty ident name|unable to auto-detect email address|no (name|email) was given/],
  [
    'operation-in-progress',
    new RegExp(
      [
        'You have not concluded your',
        'unmerged (files|paths)',
        'resolve your current index first',
        'needs merge',
        'while (merging|rebasing|cherry-picking|reverting|bisecting)',
        'in the middle of (a|an) ',
        'is already in progress',
        'already a rebase-(merge|apply) directory',
      ].join('|'),
    ),
  ],
  ['uncommitted-changes', /would be (overwritten|lost|removed) by|commit your changes or stash them|unstaged changes|uncommitted changes/],
]

function codeOf(messages: string): GitFailureCode | undefined {
  return signs.find(([, sign]) => sign.test(messages))?.[0]
}
