import { createHash } from 'node:crypto'
import { lstat, readlink, realpath } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import type { SpacePaths } from '../../../src/contract/spaces'
import type { Checkout } from '../../git/checkout'
import { joinNames } from '../../git/run/overwriting'
import { askGit, tryAskGit } from '../../git/run/run-git'
import { SpaceError } from '../space-error'
import { holdsOthers, listWithFolders } from './exchange-files'
import { findRefused } from './filtered-files'
import type { ChangedPath } from './space-repository'

const linkMode = '120000'
const nothing = '000000'
const mostListed = 50
const oddAtOnce = 100

export const describePaths = (paths: readonly string[]): SpacePaths => ({ count: paths.length, paths: paths.slice(0, mostListed) })

/** The changed files that are not in the project as they were in `from`, the state that the changes are made upon. */
export async function findChangedMeanwhile({ root }: Checkout, changes: readonly ChangedPath[]): Promise<string[]> {
  const goesAway = listWithFolders(changes.filter(({ to }) => to.mode === nothing).map(({ path }) => path))
  const present = await Promise.all(
    changes.map(async ({ path }) => {
      const place = join(root, path)
      const stats = await lstat(place).catch(() => null)
      if (!stats) return 'nothing'
      // A folder on the way may have become a link since, to somewhere outside.
      if ((await realpath(dirname(place)).catch(() => null)) !== dirname(place)) return 'elsewhere'
      // A file may take the place of a folder that the changes empty.
      if (stats.isDirectory() && goesAway.has(path) && !(await holdsOthers(root, path, goesAway))) return 'nothing'
      return stats.isSymbolicLink() ? `link ${await readlink(place)}` : stats.isFile() ? 'file' : 'other'
    }),
  )
  const files = changes.filter((_, index) => present[index] === 'file').map(({ path }) => path)
  const ids = await hashFiles(root, files)
  return changes
    .filter(({ path, from }, index) => {
      if (from.mode === nothing) return present[index] !== 'nothing'
      if (from.mode === linkMode) return present[index]?.startsWith('link ') !== true || hashText(present[index].slice(5)) !== from.id
      return present[index] !== 'file' || ids.get(path) !== from.id
    })
    .map(({ path }) => path)
}

/** As git would store them, with the user's own settings for line ends and large files. */
async function hashFiles(root: string, paths: readonly string[]): Promise<Map<string, string>> {
  const usual = paths.filter((path) => !path.includes('\n'))
  // Names with line breaks can't be told apart in a list of lines, and a command line holds only some of them.
  const odd = paths.filter((path) => path.includes('\n'))
  const ids = new Map<string, string>()
  const note = (names: readonly string[], output: string) =>
    output
      .trim()
      .split('\n')
      .forEach((id, index) => ids.set(names[index]!, id))
  if (usual.length > 0)
    note(usual, await askGit(root, ['hash-object', '--stdin-paths'], { input: usual.map((path) => `${path}\n`).join('') }))
  for (let from = 0; from < odd.length; from += oddAtOnce) {
    const names = odd.slice(from, from + oddAtOnce)
    note(names, await askGit(root, ['hash-object', '--', ...names]))
  }
  return ids
}

function hashText(text: string): string {
  const bytes = Buffer.from(text)
  return createHash('sha1').update(`blob ${bytes.length}\0`).update(bytes).digest('hex')
}

/** Refuses when the project has changed where these changes are made. Nothing was written then. */
export async function refuseIfChangedMeanwhile(project: Checkout, changes: readonly ChangedPath[]): Promise<void> {
  const changed = await findChangedMeanwhile(project, changes)
  if (changed.length === 0) return
  const refused = await findRefused(project, changed)
  if (refused.length === changed.length) {
    throw new SpaceError(
      'filtered_in_the_way',
      `Nothing was written, because this repository names a program that changes ${changed.length === 1 ? changed[0] : `${changed.length} of these files`}, and it is not started here.`,
    )
  }
  const ignored = await tryAskGit(project.root, ['check-ignore', '-z', '--stdin'], { input: changed.map((path) => `${path}\0`).join('') })
  const ignoredPaths = ignored.output.split('\0').filter(Boolean)
  throw new SpaceError('changes_do_not_apply', 'The project has changed where the space has, so nothing was written.', {
    changedMeanwhile: describePaths(changed),
    reason: joinNames(changed),
    ...(ignoredPaths.length > 0 && { ignoredInTheWay: { paths: ignoredPaths.slice(0, mostListed) } }),
  })
}
