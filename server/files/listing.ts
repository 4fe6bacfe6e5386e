import type { Hono } from 'hono'
import type { Dirent, Stats } from 'node:fs'
import { readdir, stat } from 'node:fs/promises'
import { homedir } from 'node:os'
import { basename, join } from 'node:path'
import {
  directoryStatsRequestSchema,
  type DirectoryEntryRecord,
  type DirectoryListingAnswer,
  type DirectoryStatsAnswer,
  type NestedRepositoriesAnswer,
} from '../../src/contract/files'
import { compareNames } from '../../src/lib/compare-names'
import { tryAskGit } from '../git/run/run-git'
import { answerJson } from '../http/answer-json'
import { readBody } from '../http/body'
import { HttpFailure } from '../http/failure'
import { describeFileError, fileCall, isMissing } from './file-failures'
import { readPath, writePath } from './paths'
import { isDraft } from './replace-file'
import { findRepositories } from './repositories'
import { findSearchedFolder, readDirectory, refuseUnlessFolder } from './searched-folder'
import type { Workspace } from './workspace'

const longestWait = 5_000

/** Folder choosers look at the whole disk: these calls do not ask for the workspace, except for the repositories. */
export function enterListingCalls(http: Hono, workspace: Workspace): void {
  http.get(
    '/api/fs/list',
    fileCall(async (context) => {
      const named = context.req.query('path')
      const folder = named ? readPath(named) : (readDirectory(context.req.raw) ?? homedir())
      // Before the entries are read: a change in between then shows as one.
      const mtimeMs = settledTime(await refuseUnlessFolder(folder))
      const entries = await listFolder(folder)
      const shown = context.req.query('respectGitignore') === 'true' ? await withoutIgnored(folder, entries) : entries
      const usable = shown.filter(({ name }) => canBeNamed(name))
      const unusableNames = shown.length > usable.length ? shown.flatMap(({ name }) => (canBeNamed(name) ? [] : name)) : undefined
      return answerJson({ directory: writePath(folder), entries: usable, unusableNames, mtimeMs } satisfies DirectoryListingAnswer)
    }),
  )

  http.post(
    '/api/fs/directory-stats',
    fileCall(async (context) => {
      const { paths } = await readBody(context.req.raw, directoryStatsRequestSchema)
      return answerJson({ results: await Promise.all(paths.map(describeDirectory)) } satisfies DirectoryStatsAnswer)
    }),
  )

  http.get(
    '/api/fs/git-dirs',
    fileCall(async (context) => {
      const root = await findSearchedFolder(workspace, context.req.query('path') ?? context.req.raw)
      const repositories = (await findRepositories(root)).map((path) => ({ path: writePath(path) }))
      return answerJson({ repositories } satisfies NestedRepositoriesAnswer)
    }),
  )
}

// ---- one folder

async function listFolder(folder: string): Promise<DirectoryEntryRecord[]> {
  // Nobody has business in git's own data, and it holds what is kept nowhere else.
  const found = (await readdir(folder, { withFileTypes: true })).filter(({ name }) => name !== '.git' && !isDraft(name))
  const entries = await Promise.all(found.map((entry) => describeEntry(folder, entry)))
  return entries.filter((entry) => entry !== null).sort((a, b) => compareNames(a.name, b.name))
}

/** Some disks only count whole seconds. */
const clockTick = 2_000

function settledTime({ mtimeMs }: Stats): number | undefined {
  return Math.abs(Date.now() - mtimeMs) < clockTick ? undefined : mtimeMs
}

/** With a path in the tree, "notes " would open, and delete, the "notes" beside it. */
function canBeNamed(name: string): boolean {
  return !name.includes('\\') && name.trimEnd() === name
}

/** Null when the entry is gone again, or has a name that is no text. */
async function describeEntry(folder: string, entry: Dirent): Promise<DirectoryEntryRecord | null> {
  const path = join(folder, entry.name)
  const isSymbolicLink = entry.isSymbolicLink()
  const stats = await stat(path).catch((error) => (isMissing(error) ? null : entry))
  if (!stats && !isSymbolicLink) return null
  const isFile = stats?.isFile() ?? false
  return {
    name: entry.name,
    path: writePath(path),
    isDirectory: stats?.isDirectory() ?? false,
    isFile,
    isSymbolicLink,
    ...(isFile && stats && 'size' in stats ? { size: stats.size } : {}),
  }
}

async function withoutIgnored(folder: string, entries: DirectoryEntryRecord[]): Promise<DirectoryEntryRecord[]> {
  const ignored = await findIgnored(
    folder,
    entries.map(({ name }) => name),
  ).catch(() => new Set<string>())
  return entries.filter(({ name }) => !ignored.has(name))
}

/** Names that are few enough for git to look each of them up. */
const fewNames = 50

async function findIgnored(folder: string, names: string[]): Promise<Set<string>> {
  const signal = AbortSignal.timeout(longestWait)
  const input = names.map((name) => `./${name}\0`).join('')
  // Git would compare each name with every tracked file: seconds for a large folder. So that question comes second, for what is left.
  // This command refuses to take paths as mere names. The leading "./" keeps them from being read as patterns.
  const options = { input, signal, variables: { GIT_LITERAL_PATHSPECS: '0' } }
  const { output } = await tryAskGit(folder, ['check-ignore', '--no-index', '-z', '--stdin'], options)
  const matched = output
    .split('\0')
    .filter(Boolean)
    .map((path) => basename(path))
  if (matched.length === 0) return new Set()
  const tracked = await tryAskGit(folder, ['ls-files', '-z', '--', ...(matched.length > fewNames ? ['.'] : matched)], { signal })
  const kept = new Set(tracked.output.split('\0').map((path) => path.split('/', 1)[0]))
  return new Set(matched.filter((name) => !kept.has(name)))
}

async function describeDirectory(path: string): Promise<DirectoryStatsAnswer['results'][number]> {
  try {
    const stats = await stat(readPath(path))
    const isDirectory = stats.isDirectory()
    return isDirectory ? { path, isDirectory, mtimeMs: stats.mtimeMs } : { path, isDirectory, reason: 'not-directory' }
  } catch (error) {
    const failure = describeFileError(error)
    const reason = failure instanceof HttpFailure ? failure.fields.reason : undefined
    return { path, isDirectory: false, ...(typeof reason === 'string' ? { reason } : {}) }
  }
}
