import { spawn, type ChildProcess, type ChildProcessWithoutNullStreams } from 'node:child_process'
import { join } from 'node:path'
import { HttpFailure } from '../../http/failure'
import { findProgram } from '../../processes/find-program'
import { outerVariables } from '../../processes/outer-variables'
import { ownGroup, type OutputFiles, type RunningProgram } from '../../processes/run-program'
import { startApart } from '../../processes/start-apart'

// The only place that starts git.

/** Where it lies: by its name alone Windows would first start a program of that name in the folder, which may be a stranger's. */
const findGit = () => (process.platform === 'win32' ? (findProgram('git') ?? join(process.execPath, 'missing')) : 'git')

/**
 * "read" starts nothing that the repository names, and reaches no other machine: nobody may have accepted that folder yet.
 * "change" is what somebody asked for in a repository of theirs, so its hooks and filters run, and remotes are reached as
 * the user reaches them.
 */
export type GitPurpose = 'read' | 'change'

/** Whatever the user has set for a terminal: these answers are read by a program. */
const plainAnswers = [
  'core.quotePath=false',
  'color.ui=false',
  'color.diff=false',
  'diff.suppressBlankEmpty=false',
  'diff.relative=false',
  'diff.noprefix=false',
  'diff.mnemonicPrefix=false',
  'diff.srcPrefix=a/',
  'diff.dstPrefix=b/',
  'log.decorate=short',
  // Also the messages that commits get from here.
  'i18n.commitEncoding=UTF-8',
  'i18n.logOutputEncoding=UTF-8',
]

const settings = {
  read: [
    'core.fsmonitor=false',
    'core.hooksPath=/dev/null',
    'safe.bareRepository=explicit',
    'log.showSignature=false',
    'diff.submodule=short',
    ...plainAnswers,
  ],
  change: ['core.fsmonitor=false', ...plainAnswers],
}

/** No other variable of git's own comes from outside: it could name another repository, or a program. */
const keptVariables = {
  read: /^GIT_CONFIG_(GLOBAL|SYSTEM|NOSYSTEM)$/,
  change: /^GIT_(CONFIG_(GLOBAL|SYSTEM|NOSYSTEM)|SSH.*|ASKPASS|AUTHOR_.*|COMMITTER_.*|SSL_.*|HTTP_.*|PROXY_.*)$/,
}

const ownVariables = {
  read: {
    GIT_OPTIONAL_LOCKS: '0',
    // A repository may leave objects with a remote, and name a program as that remote's address.
    GIT_ALLOW_PROTOCOL: '',
    GIT_NO_LAZY_FETCH: '1',
    GIT_LITERAL_PATHSPECS: '1',
  },
  change: {
    GIT_EDITOR: 'true',
    GIT_SEQUENCE_EDITOR: 'true',
    // Else Git LFS ends a checkout in the middle where a large file can't be fetched. The window offers to get those that are missing.
    GIT_LFS_SKIP_DOWNLOAD_ERRORS: '1',
  },
}

/** These commands show contents, for which a repository may name programs. */
const showsContents = /^(diff|diff-files|diff-index|diff-tree|log|show|whatchanged)$/

/** These take names of commits, then files behind "--". Without it git refuses a name that a file has, too, such as "HEAD". */
const takesCommits = /^(diff|diff-index|diff-tree|log|rev-list|show)$/

type StartOptions = {
  /** Further settings by their names, which may hold any letter. */
  settings?: Readonly<Record<string, string>>
  variables?: Record<string, string>
  /** Kills it at once. */
  signal?: AbortSignal
}

export function startGit(
  folder: string,
  purpose: GitPurpose,
  args: readonly string[],
  options: StartOptions = {},
): ChildProcessWithoutNullStreams {
  const command = describeCommand(folder, purpose, args, options)
  // Whoever starts git listens a moment later. A word that nobody hears would end the server.
  const child = spawn(findGit(), command.args, command.options).on('error', () => {})
  // A program that could not start has no pipes either.
  if (!child.stdout) throw new HttpFailure(503, 'The server has too many files open. Try again in a moment.')
  return child
}

/** For questions, of which a window has many. `input` is all that git hears. */
export function startQuestion(folder: string, args: readonly string[], options: StartOptions & { input?: string } = {}): RunningProgram {
  return startApart({ file: findGit(), ...describeCommand(folder, 'read', args, options), input: options.input ?? '' })
}

/** A change that can go on when the server is gone. */
export function startLastingGit(
  folder: string,
  args: readonly string[],
  options: StartOptions,
  { output, messages }: OutputFiles,
): ChildProcess {
  const command = describeCommand(folder, 'change', args, options)
  return spawn(findGit(), command.args, { ...command.options, detached: true, stdio: ['pipe', output, messages] })
}

function describeCommand(folder: string, purpose: GitPurpose, args: readonly string[], options: StartOptions) {
  if ([folder, ...args].some((text) => text.includes('\0')))
    throw new HttpFailure(400, 'This name cannot be used.', { code: 'name-unusable' })
  const [command = '', ...rest] = args
  const isShown = purpose === 'read' && showsContents.test(command)
  const harmless = isShown ? ['--no-ext-diff', '--no-textconv'] : []
  const end = takesCommits.test(command) && !rest.includes('--') ? ['--'] : []
  const more = Object.entries(options.settings ?? {}).map(([name, value], index) => [name, `SETTING_${index}`, value] as const)
  const outer = Object.entries(outerVariables()).filter(([name]) => !name.startsWith('GIT_') || keptVariables[purpose].test(name))
  const env = {
    ...Object.fromEntries(outer),
    ...ownVariables[purpose],
    // English messages, text as UTF-8.
    LC_ALL: 'C.UTF-8',
    GIT_TERMINAL_PROMPT: '0',
    GIT_PAGER: 'cat',
    ...Object.fromEntries(more.map(([, variable, value]) => [variable, value])),
    ...options.variables,
  }
  const given = [
    ...settings[purpose].flatMap((setting) => ['-c', setting]),
    ...more.map(([name, variable]) => `--config-env=${name}=${variable}`),
  ]
  return {
    args: [...given, command, ...harmless, ...rest, ...end],
    options: { ...ownGroup(folder), env, signal: options.signal, killSignal: 'SIGKILL' as const },
  }
}
