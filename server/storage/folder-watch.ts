import { type FSWatcher, watch } from 'node:fs'
import { basename } from 'node:path'

/** Notices what changes in folders, also by other programs. */
export class FolderWatch {
  readonly #watchers = new Map<string, FSWatcher>()

  /** `name` is that of the changed entry, where the system tells it. A folder that is watched keeps its first listener. */
  start(folder: string, listener: (name: string | null) => void): void {
    if (this.#watchers.has(folder)) return
    const hear = (_kind: string, name: string | null) => {
      // The folder's own name says that it is gone. Another one may come in its place, of which this watcher would hear nothing.
      if (name === basename(folder)) this.stop(folder)
      listener(name)
    }
    try {
      this.#watchers.set(
        folder,
        watch(folder, { persistent: false }, hear).on('error', () => this.stop(folder)),
      )
    } catch {
      // The folder is not there yet. Whoever looks next tries again.
    }
  }

  stop(folder: string): void {
    this.#watchers.get(folder)?.close()
    this.#watchers.delete(folder)
  }
}
