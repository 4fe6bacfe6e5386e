import { findStrangeWork, noteBegunFrom, type StrangeWork } from '../../git/branches/strange-work'
import type { Checkout } from '../../git/checkout'
import { runChange } from '../../git/run/change-checkout'
import { runGit, tryAskGit, tryGit } from '../../git/run/run-git'
import { SpaceError } from '../space-error'
import { readSignature } from './signature'
import type { SpaceRepository } from './space-repository'
import { onlyFolders, withoutPrograms } from './without-remotes'

const resultRef = 'refs/morvalen/result'

/** Makes a new branch of the project that holds the space's files. The project's own files and branches stay as they are. */
export async function makeBranch(project: Checkout, repository: SpaceRepository, { branch, tree, start, name }: Wanted): Promise<void> {
  const { isFine } = await tryAskGit(project.root, ['check-ref-format', '--branch', branch])
  if (!isFine || branch.startsWith('-') || branch.includes('@{'))
    throw new SpaceError('invalid_branch_name', 'Git allows no branch of this name.')
  const refuseIfTaken = async () => {
    const taken = await findInTheWay(project, branch)
    if (taken !== undefined) throw new SpaceError('branch_exists', `There is a branch “${taken}” already.`, { branch: taken })
  }
  await refuseIfTaken()
  const strangeWork = await findOrigin(project, repository, start)
  const variables = await onlyFolders(project)
  const commit = await repository.commit(tree, [start], name, await readSignature(project))
  await runGit(repository.folder, ['update-ref', resultRef, commit])
  // Submodules come from elsewhere, which is closed here: whoever always fetches them along would get a failure beside the branch.
  const fetch = [...withoutPrograms, 'fetch', '--quiet', '--no-tags', '--no-write-fetch-head', '--no-recurse-submodules']
  // Without "+" git refuses to replace what another program has made meanwhile.
  await runChange(project.root, [...fetch, repository.folder, `${resultRef}:refs/heads/${branch}`], { variables }).catch(
    async (error: unknown) => {
      await refuseIfTaken()
      throw error
    },
  )
  if (strangeWork) await noteBegunFrom(project.root, branch, strangeWork)
}

/** A space may have begun with what was not committed, as a commit that the project doesn't have. */
async function findOrigin({ root }: Checkout, repository: SpaceRepository, start: string): Promise<StrangeWork | null> {
  const { output } = await tryGit(repository.folder, ['rev-list', '--first-parent', '--max-count=2', start])
  const [first = start, parent = first] = output.split('\n').filter(Boolean)
  return (await findStrangeWork(root, first)) ?? findStrangeWork(root, parent)
}

/** Git keeps branches as files: beside “a” there is no “a/b”. */
async function findInTheWay({ root }: Checkout, branch: string): Promise<string | undefined> {
  const pattern = `refs/heads/${branch.split('/')[0]}`
  const { output } = await tryAskGit(root, ['for-each-ref', '--format=%(refname:lstrip=2)', pattern])
  return output.split('\n').find((name) => (name && `${branch}/`.startsWith(`${name}/`)) || name.startsWith(`${branch}/`))
}

type Wanted = { branch: string; tree: string; start: string; name: string }
