import type { Services } from '../services'
import { findCheckout, nameFromFolder } from '../git/checkout'
import { findCommit } from '../git/repository'
import { readProjects } from '../projects/known-projects'
import { spaceDirectory } from '../../src/contract/space-folders'
import type { SpaceBook } from './space-book'
import { SpaceError } from './space-error'

type Home = { projectDirectory: string; root: string }

/** Which project a space belongs to after the folder of its own was renamed or moved. Only the user knows: a clone holds the same commits. */
export class HomeFinder {
  constructor(
    private readonly settings: Services['settings'],
    private readonly book: SpaceBook,
  ) {}

  /** The open projects that it can be. */
  async list(id: string): Promise<Home[]> {
    const { directory } = this.book.require(id)
    const place = directory.slice(spaceDirectory(id).length + 1)
    const head = await this.book.repositoryOf(id).readHead()
    const found = readProjects(this.settings).map(async ({ path }): Promise<Home | null> => {
      const checkout = await findCheckout(path).catch(() => null)
      if (!checkout || !(await findCommit(checkout.root, head))) return null
      const { root, pathInRoot } = await nameFromFolder(checkout, path)
      return pathInRoot.replaceAll('\\', '/') === place ? { projectDirectory: path, root } : null
    })
    return (await Promise.all(found)).filter((home) => home !== null)
  }

  async choose(id: string, projectDirectory: string): Promise<void> {
    const home = (await this.list(id)).find((known) => known.projectDirectory === projectDirectory)
    if (!home) throw new SpaceError('project_not_registered', 'This space does not come from that project.')
    await this.book.changeAndTell(id, home)
  }
}
