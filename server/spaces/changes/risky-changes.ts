/*
 * Sorts the incoming changes of a space into paths that findWithheld names for the project, and
 * links whose target leaves the project or enters a .git folder. Targets are read from the space's
 * repository in one call and matched to their links by position.
 */
import { randomUUID } from 'node:crypto'
import { posix } from 'node:path'
import type { Checkout } from '../../git/checkout'
import { runGit } from '../../git/run/run-git'
import { findWithheld } from '../../git/worktrees/withheld-parts'
import type { ChangedPath, SpaceRepository } from './space-repository'

const linkMode = '120000'

/** What of these changes could do something on the user's machine that nobody has asked for. */
export async function findRisky(
  { root }: Checkout,
  { folder }: SpaceRepository,
  changes: readonly ChangedPath[],
): Promise<{ startedByItself: string[]; outerLinks: string[] }> {
  const incoming = changes.filter(({ status }) => status !== 'D')
  const links = incoming.filter(({ to }) => to.mode === linkMode)
  const mark = randomUUID()
  const input = links.map(({ to }) => `${to.id}\n`).join('')
  // The random mark stands in place of git's header line before each target, so a target with line
  // breaks is not taken for two. The piece before the first mark is empty.
  const [, ...targets] = links.length > 0 ? (await runGit(folder, ['cat-file', `--batch=${mark}`], { input })).split(`${mark}\n`) : []
  return {
    startedByItself: await findWithheld(
      root,
      incoming.map(({ path }) => path),
    ),
    outerLinks: links.filter(({ path }, index) => leadsOut(path, targets[index] ?? '')).map(({ path }) => path),
  }
}

function leadsOut(path: string, target: string): boolean {
  const way = target.replaceAll('\\', '/')
  const end = posix.join(posix.dirname(path), way)
  // Behind a name, ".." starts from wherever a link of that name leads.
  const behindNames = way.replace(/^(\.\.?(\/+|$))*/, '')
  // The target web/top/../elsewhere joins to web/elsewhere and seems to stay inside, which is why
  // the second test looks for ".." behind a name.
  return /^(\/|[a-z]:)/i.test(way) || /(^|\/)\.\.(\/|$)/.test(behindNames) || /^\.\.(\/|$)|(^|\/)\.git(\/|\s*$)/i.test(end)
}
