import { existsSync, type Stats } from 'node:fs'
import { stat } from 'node:fs/promises'
import { basename, join, sep } from 'node:path'
import { watch, type FSWatcher } from 'chokidar'
import type { EventType, Kernel } from '../kernel'
import { git } from '../tools/files/git'
import { readBranch } from './branch'
import { configDirectories, documentPaths, userConfigDirectory } from './config-documents'

const settleTime = 150

type Catalogue = Extract<EventType, `${string}.updated`>
type SimpleUpdate =
  | 'agent.updated'
  | 'command.updated'
  | 'skill.updated'
  | 'plugin.updated'
  | 'config.updated'
  | 'provider.updated'
  | 'model.updated'
  | 'integration.updated'
  | 'websearch.updated'

const byFolder: Record<string, SimpleUpdate> = {
  agents: 'agent.updated',
  commands: 'command.updated',
  skills: 'skill.updated',
  plugins: 'plugin.updated',
}
/** What a configuration document can change. */
const byDocument: SimpleUpdate[] = [
  'config.updated',
  'agent.updated',
  'command.updated',
  'skill.updated',
  'plugin.updated',
  'provider.updated',
  'model.updated',
  'integration.updated',
  'websearch.updated',
]

/**
 * Tells of changed configuration and of another branch in the folders that somebody looks at. Lists are read from the
 * files whenever they are asked for, so nothing else depends on it.
 */
export class ConfigWatcher {
  readonly #kernel: Kernel
  readonly #projects = new Map<string, FSWatcher>()
  /** When somebody first asked about a folder. */
  readonly #begins = new Map<string, number>()
  readonly #waiting = new Map<string, NodeJS.Timeout>()
  #user: FSWatcher | null = null
  #isClosed = false

  constructor(kernel: Kernel) {
    this.#kernel = kernel
    kernel.onEvict((directory) => this.#forget(directory))
  }

  /** Tells of what has changed since `begin`. */
  async watch(directory: string, begin: number): Promise<void> {
    this.#user ??= this.#start([userConfigDirectory()], begin, (path) => this.#announce(path, undefined))
    if (this.#projects.has(directory) || !existsSync(directory)) return
    // On a busy machine a later call may be the first one below, and knows nothing of what was written before it.
    const since = this.#begins.get(directory) ?? begin
    this.#begins.set(directory, since)
    const location = await this.#kernel.locate(directory)
    const head = await headFile(directory)
    // Whoever forgot the folder meanwhile did so because what was just found out no longer holds.
    if (this.#isClosed || this.#projects.has(directory) || this.#begins.get(directory) !== since) return
    const places = [...configDirectories(location).slice(1), ...documentPaths(location)]
    this.#projects.set(
      directory,
      this.#start(head ? [...places, head] : places, since, (path) => {
        if (path === head) this.#later(`head:${directory}`, () => this.#announceBranch(directory))
        else this.#announce(path, directory)
      }),
    )
  }

  async close(): Promise<void> {
    this.#isClosed = true
    for (const timer of this.#waiting.values()) clearTimeout(timer)
    await Promise.all([this.#user, ...this.#projects.values()].map((watcher) => watcher?.close()))
  }

  /** What is written from `begin` on counts, also while it still looks around for the first time. */
  #start(paths: string[], begin: number, changed: (path: string) => void): FSWatcher {
    let isReady = false
    // The clock of a disk may be a little late.
    const isNew = (stats: Stats | undefined) => (stats?.mtimeMs ?? 0) >= begin - 10
    const watcher = watch(paths, { alwaysStat: true, depth: 6, ignored: (path) => basename(path) === 'node_modules' })
    watcher.on('ready', async () => {
      isReady = true
      // The watcher misses what is written after it has looked at a file, and before it listens there.
      for (const [folder, names] of Object.entries(watcher.getWatched())) {
        for (const name of names) if (isNew(await stat(join(folder, name)).catch(() => undefined))) changed(join(folder, name))
      }
    })
    watcher.on('all', (_, path, stats) => (isReady || isNew(stats)) && changed(path))
    // A folder that cannot be watched is still read.
    watcher.on('error', () => {})
    return watcher
  }

  #forget(directory: string): void {
    void this.#projects.get(directory)?.close()
    this.#projects.delete(directory)
    this.#begins.delete(directory)
  }

  #announce(path: string, directory: string | undefined): void {
    const isDocument = /^opencode\.jsonc?$/.test(basename(path))
    const folder = path.split(sep).findLast((part) => part in byFolder)
    const updates = isDocument ? byDocument : folder ? [byFolder[folder]!] : []
    for (const update of updates) {
      this.#later(`${update}:${directory ?? ''}`, () => this.#kernel.publish<Catalogue>(update, {}, directory ? { directory } : undefined))
    }
  }

  async #announceBranch(directory: string): Promise<void> {
    // With a worktree goes the file that names its branch.
    if (!existsSync(directory)) return this.#forget(directory)
    const { current } = await readBranch(directory)
    this.#kernel.publish('vcs.branch.updated', current ? { branch: current } : {}, { directory })
  }

  /** Writers touch a file several times; one event is enough. */
  #later(key: string, act: () => unknown): void {
    if (this.#isClosed) return
    clearTimeout(this.#waiting.get(key))
    this.#waiting.set(
      key,
      setTimeout(() => {
        this.#waiting.delete(key)
        void act()
      }, settleTime),
    )
  }
}

/** The file that names the branch a folder is on. */
async function headFile(directory: string): Promise<string | null> {
  const found = await git(directory, ['rev-parse', '--absolute-git-dir'])
  return found.code === 0 ? join(found.stdout.trim(), 'HEAD') : null
}
