import { readdirSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { FolderWatch } from '../../storage/folder-watch'
import { readRegularFile } from '../../storage/regular-file'

/** Git makes and removes a worktree in several steps. */
const calmTime = 300

/**
 * Notices worktrees that come and go outside the application, and other branches in them, in the repositories that somebody has asked
 * about. `findMain` is asked for the repository's main checkout when something has changed. `worktrees`: where another branch is.
 */
export function createWorktreeWatch(
  onChange: (main: string, ...worktrees: string[]) => void,
): (sharedData: string, findMain: () => string) => void {
  const folders = new FolderWatch()
  const waiting = new Map<string, { timer: NodeJS.Timeout; switched: Set<string> }>()

  return (sharedData, findMain) => {
    const list = join(sharedData, 'worktrees')
    const tell = (worktree?: string) => {
      const { timer, switched = new Set<string>() } = waiting.get(list) ?? {}
      clearTimeout(timer)
      if (worktree) switched.add(worktree)
      const end = async () => {
        waiting.delete(list)
        const places = await Promise.all([...switched].map((name) => readPlace(join(list, name))))
        onChange(findMain(), ...places.flat())
      }
      waiting.set(list, { timer: setTimeout(() => void end(), calmTime).unref(), switched })
    }
    // Git writes this file at each switch, and not at a commit.
    const watchHeads = () => {
      for (const name of listNames(list)) folders.start(join(list, name), (changed) => changed === 'HEAD' && tell(name))
    }
    const watchList = () => {
      // The folder of worktrees is there only while there are any.
      folders.start(list, () => {
        watchHeads()
        tell()
      })
      watchHeads()
    }
    watchList()
    folders.start(sharedData, (name) => {
      if (name === 'HEAD') tell()
      if (name !== 'worktrees') return
      folders.stop(list)
      watchList()
      tell()
    })
  }
}

function listNames(folder: string): string[] {
  try {
    return readdirSync(folder)
  } catch {
    return []
  }
}

/** The checkout that git keeps this data of. */
async function readPlace(data: string): Promise<string[]> {
  const link = await readRegularFile(join(data, 'gitdir')).then(String, () => '')
  return link ? [dirname(link.trim())] : []
}
