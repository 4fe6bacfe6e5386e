import { randomBytes } from 'node:crypto'
import { copyFile, mkdir, rm, writeFile } from 'node:fs/promises'
import { join } from 'node:path'
import { pathToFileURL } from 'node:url'
import type { Checkout } from '../../git/checkout'
import { withoutFilters } from '../../git/run/file-programs'
import { runGit, tryAskGit, tryGit } from '../../git/run/run-git'
import { SpaceError } from '../space-error'
import { readSignature } from './signature'
import { onlyFolders, withoutRemotes } from './without-remotes'

/** So much of the history travels along. More would take long, and hold what was removed for a reason. */
const commitsAlong = 200
/** In letters, of the names of all files. That is about a million of them. */
const longestListing = 2 ** 26

/** Signs commits that nobody sees in the project, or of whose author git knows nothing. */
const nobody = {
  GIT_AUTHOR_NAME: 'Morvalen',
  GIT_AUTHOR_EMAIL: 'space@morvalen.invalid',
  GIT_COMMITTER_NAME: 'Morvalen',
  GIT_COMMITTER_EMAIL: 'space@morvalen.invalid',
}

type Version = { mode: string; id: string }
export type ChangedPath = { path: string; status: string; from: Version; to: Version }

const repositoryMode = '160000'
const isOfRepository = ({ from, to }: ChangedPath) => to.mode === repositoryMode || from.mode === repositoryMode

/**
 * A repository beside the project's own, which holds the states of a space: how it began, and how it was whenever somebody looked.
 * Git never works in the files that an agent has written there, as these could name programs for it to start.
 */
export class SpaceRepository {
  constructor(readonly folder: string) {}

  /** Answers the commit that the space begins with. `head`: the last one that was made, usually that of the project. */
  async create(
    project: Checkout,
    start: 'clean' | 'uncommitted',
    { head, signal }: { head?: string; signal?: AbortSignal } = {},
  ): Promise<string> {
    const last = await tryAskGit(project.root, ['rev-parse', '--verify', '--quiet', `${head ?? 'HEAD'}^{commit}`])
    if (!last.isFine)
      throw new SpaceError('copy_failed', 'This project has no commit yet. Make one, so that a space has something to begin with.')
    const variables = await onlyFolders(project)
    await rm(this.folder, { recursive: true, force: true })
    // Named in so many words, "--local" would fail between two disks.
    await runGit(project.root, ['clone', '--quiet', '--bare', '--no-tags', '--single-branch', project.root, this.folder], {
      signal,
      variables,
    })
    await runGit(this.folder, ['config', 'gc.auto', '0'])
    if (head) await runGit(this.folder, ['update-ref', '--no-deref', 'HEAD', head])
    const commit = start === 'clean' ? last.output.trim() : await this.#keepUncommitted(project, last.output.trim())
    await runGit(this.folder, ['update-ref', startRef, commit])
    return commit
  }

  async #keepUncommitted(project: Checkout, head: string): Promise<string> {
    const index = join(this.folder, 'start-index')
    // With the project's index git knows which files it needn't read.
    await copyFile(join(project.ownData, 'index'), index).catch(() => {})
    const variables = {
      ...withoutRemotes,
      GIT_INDEX_FILE: index,
      GIT_OBJECT_DIRECTORY: join(this.folder, 'objects'),
      GIT_ALTERNATE_OBJECT_DIRECTORIES: join(project.sharedData, 'objects'),
    }
    // Nobody has asked for a commit, and may not have accepted yet what this repository starts at one.
    const settings = { ...(await withoutFilters(project)), 'core.hooksPath': '/dev/null' }
    await runGit(project.root, ['add', '--all'], { variables, settings })
    const tree = (await runGit(project.root, ['write-tree'], { variables, settings })).trim()
    await rm(index, { force: true })
    // Branches that come out of the space hold it, and some hosts take only commits of people that they know.
    const signature = await readSignature(project).catch(() => nobody)
    return this.commit(tree, [head], 'What was not committed when the space was made', signature)
  }

  async commit(tree: string, parents: readonly string[], message: string, variables: Record<string, string> = nobody): Promise<string> {
    const args = ['commit-tree', tree, ...parents.flatMap((parent) => ['-p', parent]), '-m', message]
    return (await runGit(this.folder, args, { variables })).trim()
  }

  /** Writes the git folder that the space gets, with its first state under `startRef`. */
  async writeCopy(folder: string, project: Checkout, signal: AbortSignal): Promise<void> {
    await mkdir(folder, { recursive: true })
    const branch = (await tryGit(this.folder, ['symbolic-ref', '--quiet', 'HEAD'])).output.trim() || 'refs/heads/main'
    await runGit(folder, ['init', '--quiet', '--bare'])
    const refs = [`+HEAD:${branch}`, `+${startRef}:${startRef}`]
    await runGit(folder, ['fetch', '--quiet', '--no-tags', `--depth=${commitsAlong}`, pathToFileURL(this.folder).href, ...refs], { signal })
    await runGit(folder, ['symbolic-ref', 'HEAD', branch])
    await runGit(folder, ['config', 'core.bare', 'false'])
    for (const key of ['user.name', 'user.email']) {
      const { output } = await tryGit(project.root, ['config', key])
      if (output.trim()) await runGit(folder, ['config', key, output.trim()])
    }
  }

  /** Takes in a state of the space, whose commit and new objects came from there. Answers its files' tree, without inner repositories. */
  async takeIn(commit: string, pack: Buffer, start: string): Promise<string> {
    const file = join(this.folder, 'objects', 'pack', `pack-${randomBytes(20).toString('hex')}.pack`)
    await mkdir(join(this.folder, 'objects', 'pack'), { recursive: true })
    await writeFile(file, pack)
    const check = await tryGit(this.folder, ['index-pack', '--strict', file])
    if (!check.isFine) {
      await rm(file, { force: true })
      throw new SpaceError('patch_not_possible', 'The changes of this space are damaged, or hold names that git allows nowhere.')
    }
    await this.#refuseEndless(commit)
    const inner = (await this.compare(start, commit)).filter(isOfRepository)
    const tree = inner.length > 0 ? await this.#leaveOut(commit, inner) : `${commit}^{tree}`
    return (await runGit(this.folder, ['rev-parse', '--verify', tree])).trim()
  }

  /** A few folders that hold each other again and again are billions of files. Git would fill the memory with them. */
  async #refuseEndless(commit: string): Promise<void> {
    const names = await runGit(this.folder, ['ls-tree', '-r', '-z', '--name-only', commit], { enough: longestListing })
    if (names.length > longestListing) throw new SpaceError('changes_too_large', 'This space holds more files than can be brought over.')
  }

  /** Inner repositories that the space began with stay as they were. */
  #leaveOut(commit: string, changes: readonly ChangedPath[]): Promise<string> {
    const versions = changes.map(({ path, from }) => ({ path, id: from.id, mode: from.mode === repositoryMode ? repositoryMode : '0' }))
    return this.#replace(commit, versions)
  }

  /**
   * This state as the project takes it. What its user had not committed when the space began is nowhere else: where it was thrown away
   * in the space, the project keeps it. `last`: what the project got before.
   */
  async withoutDiscards(start: string, { last, next: tree }: { last: string; next: string }): Promise<string> {
    const [uncommitted, changes, since] = await Promise.all([
      this.compare('HEAD', start),
      this.compare(start, tree),
      this.compare(last, tree),
    ])
    const committed = new Map(uncommitted.map(({ path, from }) => [path, from]))
    const isAsCommitted = ({ path, to }: ChangedPath) => committed.get(path)?.id === to.id && committed.get(path)?.mode === to.mode
    const thrownAway = new Set(changes.filter(isAsCommitted).map(({ path }) => path))
    if (thrownAway.size > 0) {
      const moves = await this.#findMoves(start, tree)
      // The project no longer has what was moved before. Once that is written anew it looks like any file that came in the space, so it
      // comes back as soon as one of these goes.
      const changed = new Set(since.map(({ path }) => path))
      const differing = new Set(changes.map(({ path }) => path))
      const isOneGone = since.some(({ path, status }) => status === 'D' && !differing.has(path))
      for (const path of thrownAway) if (!changed.has(path) && !isOneGone) thrownAway.delete(path)
      for (const { from, to } of moves) if (!thrownAway.has(to)) thrownAway.delete(from)
    }
    const wanted = changes.filter(({ path }) => !thrownAway.has(path))
    if (wanted.length === changes.length) return tree
    return this.#replace(
      start,
      wanted.map(({ path, to }) => ({ path, ...to })),
    )
  }

  /** Files that are elsewhere now. Whoever moves one often changes a few lines of it, such as what it imports. */
  async #findMoves(start: string, tree: string): Promise<{ from: string; to: string }[]> {
    // Among more files than that git compares none: the user's own then stay.
    const options = ['-r', '-z', '--find-renames=75%', '-l200', '--diff-filter=R', '--name-status']
    const output = await runGit(this.folder, ['diff-tree', ...options, start, tree])
    return [...output.matchAll(/R\d+\0([^\0]+)\0([^\0]+)\0/g)].map(([, from = '', to = '']) => ({ from, to }))
  }

  /** Answers the tree of this state with other versions of some files. */
  async #replace(commit: string, versions: readonly (Version & { path: string })[]): Promise<string> {
    const variables = { GIT_INDEX_FILE: join(this.folder, `index-${randomBytes(4).toString('hex')}`) }
    try {
      await runGit(this.folder, ['read-tree', commit], { variables })
      const input = versions.map(({ path, mode, id }) => `${mode} ${id}\t${path}\0`).join('')
      await runGit(this.folder, ['update-index', '--replace', '-z', '--index-info'], { variables, input })
      return (await runGit(this.folder, ['write-tree'], { variables })).trim()
    } finally {
      await rm(variables.GIT_INDEX_FILE, { force: true })
    }
  }

  /** The repositories within this state, each with the commit that it is at. */
  async listInner(commit: string): Promise<{ path: string; id: string }[]> {
    const files = await runGit(this.folder, ['ls-tree', '-r', '-z', commit], { enough: longestListing })
    return [...files.matchAll(/(?:^|\0)160000 commit (\w+)\t([^\0]+)/g)].map(([, id = '', path = '']) => ({ path, id }))
  }

  /** The project's commit that the space began upon. */
  async readHead(): Promise<string> {
    return (await runGit(this.folder, ['rev-parse', '--verify', 'HEAD'])).trim()
  }

  async readTree(commit: string): Promise<string> {
    return (await runGit(this.folder, ['rev-parse', '--verify', `${commit}^{tree}`])).trim()
  }

  async compare(from: string, to: string): Promise<ChangedPath[]> {
    const output = await runGit(this.folder, ['diff-tree', '-r', '-z', '--no-renames', '--no-commit-id', from, to])
    return [...output.matchAll(/:(\d+) (\d+) (\w+) (\w+) (\w)\0([^\0]+)\0/g)].map(
      ([, fromMode = '', toMode = '', fromId = '', toId = '', status = '', path = '']) => {
        return { path, status, from: { mode: fromMode, id: fromId }, to: { mode: toMode, id: toId } }
      },
    )
  }

  async countBytes(changes: readonly ChangedPath[]): Promise<number> {
    const files = changes.filter(({ to }) => to.mode !== '000000' && to.mode !== repositoryMode)
    const input = files.map(({ to }) => `${to.id}\n`).join('')
    const output = await runGit(this.folder, ['cat-file', '--batch-check=%(objectsize)'], { input })
    return output.split('\n').reduce((sum, size) => sum + (Number(size) || 0), 0)
  }
}

/** Where the space's first state stands, here and in the space. */
export const startRef = 'refs/morvalen/start'
