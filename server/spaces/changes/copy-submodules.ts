import { join } from 'node:path'
import type { NewSpace } from '../../../src/contract/spaces'
import { isPathWithin } from '../../../src/lib/paths'
import { findCheckout, type Checkout } from '../../git/checkout'
import { findCommit } from '../../git/repository'
import { makeTemporaryFolder, removeTemporaryFolder } from '../../storage/temporary-folder'
import { SpaceRepository } from './space-repository'

/** `commit`: what the copy of this project begins with, in the repository that is held for it. */
export type ProjectCopy = { project: Checkout; repository: SpaceRepository; commit: string; start: NewSpace['start']; signal: AbortSignal }

/**
 * Writes the git folders of submodules into a copy of their project. They come from the project's own disk, so nobody has to sign in
 * anywhere; what was never fetched stays empty. Answers their places, each after that of the repository that it lies in.
 */
export async function copySubmodules({ project, repository, commit, start, signal }: ProjectCopy, copy: string): Promise<string[]> {
  const copied: string[] = []
  for (const { path, id } of await repository.listInner(commit)) {
    const inner = await findSubmodule(project, path)
    // After a pull the project may want a commit of it that nobody has fetched. It is as far behind in the copy as it is here.
    const head = inner && ((await findCommit(inner.root, id)) ?? (await findCommit(inner.root, 'HEAD')))
    if (!head) continue
    const folder = await makeTemporaryFolder()
    try {
      const held = new SpaceRepository(join(folder, 'repository'))
      const begun = await held.create(inner, start, { head, signal })
      await held.writeCopy(join(copy, path, '.git'), inner, signal)
      const within = await copySubmodules({ project: inner, repository: held, commit: begun, start, signal }, join(copy, path))
      copied.push(path, ...within.map((name) => `${path}/${name}`))
    } finally {
      await removeTemporaryFolder(folder)
    }
  }
  return copied
}

/** Null: it isn't there. A link, or a file that names a git folder elsewhere, would take along what is none of the project's. */
async function findSubmodule(project: Checkout, path: string): Promise<Checkout | null> {
  const folder = join(project.root, path)
  const inner = await findCheckout(folder).catch(() => null)
  if (inner?.root !== folder) return null
  return isPathWithin(inner.sharedData, folder) || isPathWithin(inner.sharedData, project.sharedData) ? inner : null
}
