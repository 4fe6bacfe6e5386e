import { readdir, stat } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { isAbsolute, join } from 'node:path'
import { pathToFileURL } from 'node:url'
import { parseUrl } from '../../../src/lib/parse-url'
import { type GitPurpose, startGit } from '../../git/run/start-git'
import { makeTemporaryFolder, removeTemporaryFolder } from '../../storage/temporary-folder'

// Skills from a git repository. It is cloned without a working tree, and its files are read out of git's own storage: so
// nothing in it is run, no filter and no hook, and no link of it ever exists on this disk.

export class RepositoryFailure extends Error {
  constructor(
    readonly kind: 'authRequired' | 'changed' | 'unknown',
    message: string,
    /** By which windows word it. */
    readonly code?: string,
  ) {
    super(message)
  }
}

export type RepositoryFile = { path: string; hash: string; size: number; isExecutable: boolean }

export type Repository = {
  /** When its newest commit was made. */
  updatedAt: string
  /** All but links, submodules, and what git would take for the settings of a repository. */
  files: RepositoryFile[]
  read(files: readonly RepositoryFile[]): Promise<Buffer[]>
}

const longestClone = 60_000
const longestReading = 30_000
const megabyte = 1024 * 1024
const largestClone = 256 * megabyte
const largestRead = 64 * megabyte
/** A small repository can name one folder so often that its list of files has no end. */
const largestTree = 16 * megabyte

export type RepositoryAccess = {
  signal: AbortSignal
  /** Variables with which git signs in; empty: as it does by itself. */
  signIn: Record<string, string>
  /** Left out: its main branch. */
  tag?: string
}

/** The names of its tags. */
export async function listTags(source: string, { signal, signIn }: RepositoryAccess): Promise<string[]> {
  const limits = AbortSignal.any([signal, AbortSignal.timeout(longestReading)])
  const output = await runGit(tmpdir(), 'change', ['ls-remote', '--tags', '--refs', '--', readSource(source)], {
    signal: limits,
    signIn,
    largest: largestTree,
  })
  return [...output.toString('utf8').matchAll(/\trefs\/tags\/(.+)$/gm)].map(([, name]) => name!)
}

/** Clones the newest state of `source`, or that of a tag, hands it to `read`, and removes it again. */
export async function readRepository<Result>(
  source: string,
  access: RepositoryAccess,
  read: (repository: Repository) => Promise<Result>,
): Promise<Result> {
  const { signal } = access
  const address = readSource(source)
  const folder = await makeTemporaryFolder()
  try {
    await clone(address, folder, access)
    const limits = AbortSignal.any([signal, AbortSignal.timeout(longestReading)])
    const tree = await runGit(folder, 'read', ['ls-tree', '-r', '-l', '-z', 'HEAD'], { signal: limits, largest: largestTree })
    const updatedAt = (await runGit(folder, 'read', ['log', '-1', '--format=%cI'], { signal: limits })).toString('utf8').trim()
    return await read({ updatedAt, files: parseTree(tree.toString('utf8')), read: (wanted) => readFiles(folder, wanted, limits) })
  } finally {
    await removeTemporaryFolder(folder)
  }
}

/** As ssh takes it: a host and a path there, perhaps with a user. Two colons would name a program. */
const shortAddress = /^(?:git@[a-z0-9][\w.-]*|(?:\w[\w.-]*@)?[a-z0-9][\w-]*\.[\w.-]+):[^-:]/i

/** What a person typed, as an address for git. Only these forms: others can make git start programs. */
export function readSource(typed: string): string {
  const source = typed.trim()
  const isPlain = !/[\s\p{Cc}]/u.test(source)
  if (isPlain && /^\w[\w.-]*\/[\w.-]+$/.test(source)) return `https://github.com/${source.replace(/\.git$/i, '')}.git`
  const { protocol = '', hostname = '' } = (isPlain && parseUrl(source)) || {}
  // Git knows these names in small letters only.
  if (/^(https|ssh):$/.test(protocol) && /^[a-z0-9[]/i.test(hostname)) return source.replace(/^\w+/, protocol.slice(0, -1))
  if (isPlain && shortAddress.test(source)) return source
  if (isAbsolute(source) && !source.includes('\0')) return pathToFileURL(source).href
  const forms = 'Use owner/repository, an https or ssh address, or a path.'
  throw new RepositoryFailure('unknown', `This is not the address of a repository. ${forms}`, 'repository-address')
}

async function clone(address: string, folder: string, { signal, signIn, tag }: RepositoryAccess): Promise<void> {
  const tooLarge = new AbortController()
  const timer = setInterval(() => {
    void sizeOf(folder).then((size) => size > largestClone && tooLarge.abort())
  }, 500)
  const limits = AbortSignal.any([signal, tooLarge.signal, AbortSignal.timeout(longestClone)])
  const options = [
    '--quiet',
    '--bare',
    '--depth=1',
    '--single-branch',
    '--no-tags',
    '--template=',
    ...(tag === undefined ? [] : [`--branch=${tag}`]),
  ]
  try {
    await runGit(folder, 'change', ['clone', ...options, '--', address, folder], { signal: limits, signIn })
  } catch (error) {
    if (tooLarge.signal.aborted) throw new RepositoryFailure('unknown', 'This repository is too large.', 'repository-too-large')
    if (limits.aborted) throw new RepositoryFailure('unknown', 'The repository takes too long to answer.', 'repository-slow')
    throw error
  } finally {
    clearInterval(timer)
  }
}

async function sizeOf(folder: string): Promise<number> {
  const packs = join(folder, 'objects', 'pack')
  const names = await readdir(packs).catch(() => [])
  const sizes = await Promise.all(
    names.map((name) =>
      stat(join(packs, name)).then(
        (stats) => stats.size,
        () => 0,
      ),
    ),
  )
  return sizes.reduce((sum, size) => sum + size, 0)
}

/** Also as some disks write it. Such a folder can name programs that git starts. */
const settingsOfGit = /(?:^|\/)(?:\.git|git~\d)[ .]*(?:\/|$)/i

function parseTree(output: string): RepositoryFile[] {
  const entries = [...output.matchAll(/(100\d{3}) blob ([0-9a-f]+) +(\d+)\t([^\0]+)\0/g)]
  const files = entries.map(([, mode, hash = '', size, path = '']) => {
    return { path, hash, size: Number(size), isExecutable: mode === '100755' }
  })
  return files.filter(({ path }) => !settingsOfGit.test(path))
}

/** Of one file in git's answer. */
const longestHeading = 200

async function readFiles(folder: string, files: readonly RepositoryFile[], signal: AbortSignal): Promise<Buffer[]> {
  const size = files.reduce((sum, file) => sum + file.size, 0)
  if (size > largestRead) throw new RepositoryFailure('unknown', 'These files are too large.', 'repository-too-large')
  const largest = size + files.length * longestHeading
  if (files.length === 0) return []
  const input = files.map((file) => `${file.hash}\n`).join('')
  const output = await runGit(folder, 'read', ['cat-file', '--batch'], { signal, input, largest })
  let at = 0
  return files.map((file) => {
    // Each begins with a line that tells hash, type and size, and ends with a line break.
    const start = output.indexOf('\n', at) + 1
    at = start + file.size + 1
    return output.subarray(start, start + file.size)
  })
}

type GitOptions = Partial<RepositoryAccess> & { input?: string; /** In bytes, of what it answers. */ largest?: number }

const cloning = {
  GIT_ALLOW_PROTOCOL: 'https:ssh:file',
  GIT_ASKPASS: 'true',
  SSH_ASKPASS: 'true',
  GIT_SSH_COMMAND: 'ssh -o BatchMode=yes',
}

function runGit(
  folder: string,
  purpose: GitPurpose,
  args: string[],
  { signal, signIn, input = '', largest = megabyte }: GitOptions,
): Promise<Buffer> {
  return new Promise((resolve, reject) => {
    const variables: Record<string, string> = purpose === 'read' ? { GIT_DIR: folder } : { ...cloning, ...signIn }
    const child = startGit(folder, purpose, args, { variables, signal })
    const output: Buffer[] = []
    let size = 0
    let errors = ''
    child.stdout.on('data', (chunk: Buffer) => {
      output.push(chunk)
      size += chunk.length
      if (size <= largest) return
      child.kill('SIGKILL')
      reject(new RepositoryFailure('unknown', 'This repository has too many files.', 'repository-too-large'))
    })
    child.stderr.on('data', (chunk: Buffer) => {
      if (errors.length < 10_000) errors += chunk.toString('utf8')
    })
    child.on('error', (error: NodeJS.ErrnoException) => {
      reject(error.code === 'ENOENT' ? new RepositoryFailure('unknown', 'Git is not installed on this machine.', 'git-missing') : error)
    })
    child.on('close', (code) => (code === 0 ? resolve(Buffer.concat(output)) : reject(describeFailure(errors))))
    child.stdin.on('error', () => {})
    child.stdin.end(input)
  })
}

/** Git's own words may hold the address with a password in it. */
function describeFailure(errors: string): RepositoryFailure {
  if (/Host key verification failed/i.test(errors)) {
    return new RepositoryFailure(
      'unknown',
      'This machine does not know that server yet. Clone a project from there first: then you can look at its key.',
      'repository-host-unknown',
    )
  }
  if (/could not read (Username|Password)|Authentication failed|Permission denied|prompts disabled|\b40[13]\b/i.test(errors)) {
    return new RepositoryFailure('authRequired', 'This repository needs a sign-in.', 'clone-auth-failed')
  }
  if (/resolve host|unable to access|Connection|timed out|network/i.test(errors)) {
    return new RepositoryFailure('unknown', 'The repository cannot be reached.', 'repository-unreachable')
  }
  return new RepositoryFailure('unknown', 'There is no repository at this address, or it is empty.', 'repository-missing')
}
