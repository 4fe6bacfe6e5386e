import type { FileDiffInfo } from '@opencode/client'
import { createHash } from 'node:crypto'
import { mkdir, readdir, rm, rmdir, stat, writeFile } from 'node:fs/promises'
import { homedir } from 'node:os'
import { dirname, isAbsolute, join, parse, relative, resolve, sep } from 'node:path'
import { setTimeout as pause } from 'node:timers/promises'
import { splitPatches } from '../../../src/lib/split-patches'
import { writableInProject } from '../tools/files/project-path'
import { runSnapshotGit, type SnapshotGit, TookTooLong, withoutInnerFilters } from './snapshot-git'

/** The first look at a folder reads every file of it; one that takes longer than this gets no snapshots. */
const takeTimeout = 60_000
const longestWait = 1_500
const recentMilliseconds = 250
const largestPatch = 512 * 1024

/**
 * Remembers what the files of project folders looked like, as trees in a git object store of the agent's own. The
 * project's repository is never touched, and a folder needs none. Ignored files stay out.
 */
export class SnapshotStore {
  #ready: Promise<void> | null = null
  #unsuited = new Set<string>()
  #taken = new Map<string, { id: string; index: string | null; at: number }>()
  /** One after the other in each folder: its index has room for one git at a time. */
  #queues = new Map<string, Promise<unknown>>()

  private readonly ownDirectory: string
  private readonly store: string

  constructor(ownDirectory: string) {
    this.ownDirectory = resolve(ownDirectory)
    this.store = join(ownDirectory, 'snapshots')
  }

  /**
   * For the beginning of a step: a snapshot from a moment ago will do, and nobody waits for the first look at a large
   * folder. That goes on meanwhile, so that later steps have one.
   */
  async takeQuickly(folder: string): Promise<string | null> {
    const last = this.#taken.get(folder)
    if (last && Date.now() - last.at < recentMilliseconds) return last.id
    const late = new AbortController()
    const giveUp = pause(longestWait, null, { signal: late.signal }).catch(() => null)
    const id = await Promise.race([this.take(folder), giveUp])
    late.abort()
    return id
  }

  /** The id of the folder's present state; null when the folder cannot or should not be remembered. */
  take(folder: string): Promise<string | null> {
    if (this.#unsuited.has(folder) || isTooWide(folder) || resolve(folder) === this.ownDirectory) return Promise.resolve(null)
    const last = this.#taken.get(folder)
    const taken = this.#inTurn(folder, async (place) => {
      try {
        const paths = ['.', ...this.#ownFilesIn(folder)]
        const settings = await withoutInnerFilters(place)
        const options = { timeout: takeTimeout, allowedCodes: [1], pathPatterns: true, settings }
        // Code 1: some files could not be read. All others are in the index.
        await runSnapshotGit(place, ['add', '--all', '--ignore-errors', '--', ...paths], options)
        // Git writes its index anew only when something has changed. A folder that was always empty has none.
        const found = await stat(place.index).catch(() => null)
        const index = found && `${found.mtimeMs} ${found.ino}`
        const id = index && last?.index === index ? last.id : (await runSnapshotGit(place, ['write-tree'])).trim()
        this.#taken.set(folder, { id, index, at: Date.now() })
        return id
      } catch (error) {
        if (error instanceof TookTooLong) this.#unsuited.add(folder)
        await rm(`${place.index}.lock`, { force: true })
        return null
      }
    })
    // Without git, or on a full disk, there is no store. The agent works all the same.
    return taken.catch(() => null)
  }

  /** Paths below the folder, with "/" between their parts. */
  async changedFiles(folder: string, from: string, to: string): Promise<string[]> {
    if (from === to) return []
    const names = ['diff', '--no-renames', '--name-only', '-z', tree(from), tree(to), '--']
    return this.#inTurn(folder, async (place) => split(await runSnapshotGit(place, names)))
  }

  /** `context`: so many unchanged lines stand around each change. */
  async diff(folder: string, from: string, to: string, files: string[], context = 3): Promise<FileDiffInfo[]> {
    if (from === to || files.length === 0) return []
    return this.#inTurn(folder, async (place) => {
      const between = ['--no-renames', '--no-ext-diff', '--no-textconv', tree(from), tree(to), '--', ...files]
      const [states, counts, text] = await Promise.all([
        runSnapshotGit(place, ['diff', '--name-status', '-z', ...between]),
        runSnapshotGit(place, ['diff', '--numstat', '-z', ...between]),
        runSnapshotGit(place, ['diff', '--no-color', `--unified=${context}`, ...between]),
      ])
      return readDiff(split(states), split(counts), text)
    })
  }

  /** Makes these files what they were in the snapshot; those it does not have are deleted. */
  async restore(folder: string, snapshot: string, files: string[]): Promise<void> {
    if (files.length === 0) return
    await this.#inTurn(folder, async (place) => {
      const listed = await runSnapshotGit(place, ['ls-tree', '-r', '-z', '--name-only', '--full-tree', tree(snapshot), '--', ...files])
      const kept = new Set(split(listed))
      // Checked one by one: a link in the project must not lead the change out of it.
      for (const file of files) await writableInProject(folder, file)
      for (const file of files) {
        if (!kept.has(file)) await deleteFile(folder, file)
      }
      this.#taken.delete(folder)
      if (kept.size === 0) return
      const named = ['--pathspec-from-file=-', '--pathspec-file-nul']
      await runSnapshotGit(place, ['restore', `--source=${tree(snapshot)}`, '--worktree', ...named], { input: [...kept].join('\0') })
    })
  }

  /** The agent's own files change with every snapshot, so a project that they lie in is remembered without them. */
  #ownFilesIn(folder: string): string[] {
    const own = relative(folder, this.ownDirectory).split(sep).join('/')
    return own.startsWith('../') || own === '..' || isAbsolute(own) ? [] : [`:(exclude,literal)${own}`]
  }

  #inTurn<Result>(folder: string, work: (place: SnapshotGit) => Promise<Result>): Promise<Result> {
    const place = { store: this.store, index: join(this.store, 'folders', hash(folder)), folder }
    const previous = this.#queues.get(folder) ?? Promise.resolve()
    const result = previous
      .catch(() => {})
      .then(() => this.#prepared(place))
      .then(() => work(place))
    this.#queues.set(folder, result)
    return result
  }

  #prepared(place: SnapshotGit): Promise<void> {
    this.#ready ??= this.#prepare(place)
    this.#ready.catch(() => (this.#ready = null))
    return this.#ready
  }

  async #prepare(place: SnapshotGit): Promise<void> {
    const indexes = join(this.store, 'folders')
    await mkdir(indexes, { recursive: true, mode: 0o700 })
    // Left by a git that was killed together with the agent.
    for (const name of await readdir(indexes)) if (name.endsWith('.lock')) await rm(join(indexes, name), { force: true })
    await runSnapshotGit({ ...place, folder: this.store }, ['init', '--quiet', '--template='])
    await mkdir(join(this.store, 'info'), { recursive: true })
    await writeFile(join(this.store, 'info', 'attributes'), '* -text !eol -filter -ident !working-tree-encoding !diff\n')
    await writeFile(join(this.store, 'info', 'exclude'), 'node_modules/\n.DS_Store\n')
  }
}

/** Everything below such a folder is too much to remember, and not one project. */
function isTooWide(folder: string): boolean {
  const path = resolve(folder)
  return path === parse(path).root || path === homedir() || path === dirname(homedir())
}

/** Ids come from logs and imports: nothing but a hash reaches git. */
function tree(id: string): string {
  if (!/^[0-9a-f]{40,64}$/.test(id)) throw new Error('This is not the id of a snapshot.')
  return id
}

async function deleteFile(folder: string, file: string): Promise<void> {
  await rm(join(folder, file), { force: true })
  // Folders that only held deleted files go too.
  for (let parent = dirname(file); parent !== '.'; parent = dirname(parent)) {
    try {
      await rmdir(join(folder, parent))
    } catch {
      return
    }
  }
}

function readDiff(states: string[], counts: string[], text: string): FileDiffInfo[] {
  // All three lists name the same files in the same order.
  const patches = splitPatches(text)
  return counts.map((line, index) => {
    const [additions, deletions, file = ''] = line.split('\t')
    const patch = patches[index]?.join('') ?? ''
    const begin = patch.search(/^--- /m)
    return {
      file,
      patch: begin < 0 || patch.length > largestPatch ? '' : patch.slice(begin),
      additions: Number(additions) || 0,
      deletions: Number(deletions) || 0,
      status: ({ A: 'added', D: 'deleted' } as const)[states[index * 2] ?? ''] ?? 'modified',
    }
  })
}

function split(output: string): string[] {
  return output.split('\0').filter((part) => part !== '')
}

function hash(text: string): string {
  return createHash('sha256').update(text).digest('hex').slice(0, 32)
}
