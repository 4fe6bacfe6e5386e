import { findStrangeWork, noteBegunFrom, type StrangeWork } from '../../git/branches/strange-work'
import type { Checkout } from '../../git/checkout'
import { runChange } from '../../git/run/change-checkout'
import { runGit, tryGit } from '../../git/run/run-git'
import { SpaceError } from '../space-error'
import type { SpaceRepository } from './space-repository'

const resultRef = 'refs/morvalen/result'

/** Makes a new branch of the project that holds the space's files. The project's own files and branches stay as they are. */
export async function makeBranch(project: Checkout, repository: SpaceRepository, { branch, tree, start, name }: Wanted): Promise<void> {
  const { isFine } = await tryGit(project.root, ['check-ref-format', '--branch', branch])
  if (!isFine || branch.startsWith('-') || branch.includes('@{'))
    throw new SpaceError('invalid_branch_name', 'Git allows no branch of this name.')
  const exists = () => tryGit(project.root, ['show-ref', '--verify', '--quiet', `refs/heads/${branch}`])
  const refusal = new SpaceError('branch_exists', 'There is a branch of this name already.', { branch })
  if ((await exists()).isFine) throw refusal
  const strangeWork = await findOrigin(project, repository, start)
  const commit = await repository.commit(tree, [start], name, await readSignature(project))
  await runGit(repository.folder, ['update-ref', resultRef, commit])
  // Without "+" git refuses to replace what another program has made meanwhile.
  await runChange(project.root, [
    'fetch',
    '--quiet',
    '--no-tags',
    '--no-write-fetch-head',
    repository.folder,
    `${resultRef}:refs/heads/${branch}`,
  ]).catch(async (error: unknown) => {
    throw (await exists()).isFine ? refusal : error
  })
  if (strangeWork) await noteBegunFrom(project.root, branch, strangeWork)
}

/** A space may have begun with what was not committed, as a commit that the project doesn't have. */
async function findOrigin({ root }: Checkout, repository: SpaceRepository, start: string): Promise<StrangeWork | null> {
  const { output } = await tryGit(repository.folder, ['rev-list', '--first-parent', '--max-count=2', start])
  const [first = start, parent = first] = output.split('\n').filter(Boolean)
  return (await findStrangeWork(root, first)) ?? findStrangeWork(root, parent)
}

type Wanted = { branch: string; tree: string; start: string; name: string }

async function readSignature({ root }: Checkout): Promise<Record<string, string>> {
  const variables: Record<string, string> = {}
  for (const role of ['AUTHOR', 'COMMITTER']) {
    const [, name, email] = /^(.*) <(.*)> \d+ \S+$/.exec((await runChange(root, ['var', `GIT_${role}_IDENT`])).trim()) ?? []
    Object.assign(variables, { [`GIT_${role}_NAME`]: name, [`GIT_${role}_EMAIL`]: email })
  }
  return variables
}
