import { watch, type FSWatcher } from 'node:fs'
import { basename, join } from 'node:path'

/** Git makes and removes a worktree in several steps. */
const calmTime = 300

/**
 * Notices worktrees that come and go outside the application, in the repositories that somebody has asked about. `findMain` is asked
 * for the repository's main checkout when something has changed.
 */
export function createWorktreeWatch(onChange: (main: string) => void): (sharedData: string, findMain: () => string) => void {
  const watchers = new Map<string, FSWatcher>()
  const timers = new Map<string, NodeJS.Timeout>()

  function stop(folder: string): void {
    watchers.get(folder)?.close()
    watchers.delete(folder)
  }

  function start(folder: string, listener: (name: string | null) => void): void {
    if (watchers.has(folder)) return
    const hear = (_kind: string, name: string | null) => {
      // The folder's own name says that it is gone. Another one may come in its place, of which this watcher would hear nothing.
      if (name === basename(folder)) stop(folder)
      listener(name)
    }
    try {
      watchers.set(folder, watch(folder, { persistent: false }, hear).on('error', () => stop(folder)))
    } catch {
      // The folder of worktrees is there only while there are any.
    }
  }

  return (sharedData, findMain) => {
    const list = join(sharedData, 'worktrees')
    const tell = () => {
      clearTimeout(timers.get(list))
      timers.set(list, setTimeout(() => onChange(findMain()), calmTime).unref())
    }
    start(list, tell)
    start(sharedData, (name) => {
      if (name !== 'worktrees') return
      stop(list)
      start(list, tell)
      tell()
    })
  }
}
