import { join } from 'node:path'
import { FolderWatch } from '../../storage/folder-watch'

/** Git makes and removes a worktree in several steps. */
const calmTime = 300

/**
 * Notices worktrees that come and go outside the application, in the repositories that somebody has asked about. `findMain` is asked
 * for the repository's main checkout when something has changed.
 */
export function createWorktreeWatch(onChange: (main: string) => void): (sharedData: string, findMain: () => string) => void {
  const folders = new FolderWatch()
  const timers = new Map<string, NodeJS.Timeout>()

  return (sharedData, findMain) => {
    const list = join(sharedData, 'worktrees')
    const tell = () => {
      clearTimeout(timers.get(list))
      timers.set(list, setTimeout(() => onChange(findMain()), calmTime).unref())
    }
    // The folder of worktrees is there only while there are any.
    folders.start(list, tell)
    folders.start(sharedData, (name) => {
      if (name !== 'worktrees') return
      folders.stop(list)
      folders.start(list, tell)
      tell()
    })
  }
}
