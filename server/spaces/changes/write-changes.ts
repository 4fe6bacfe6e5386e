import { mkdir, rm } from 'node:fs/promises'
import { join } from 'node:path'
import type { Checkout } from '../../git/checkout'
import { withoutFilters } from '../../git/run/file-programs'
import { joinNames } from '../../git/run/overwriting'
import { describeMessages, runGit, tryGit } from '../../git/run/run-git'
import { describeFailure, SpaceError } from '../space-error'
import { describePaths, refuseIfChangedMeanwhile } from './changed-meanwhile'
import { copyFiles, exchangeFiles, findEdited, isAllAsIn } from './exchange-files'
import type { SpaceRepository } from './space-repository'
import { withoutPrograms, withoutRemotes } from './without-remotes'

/** Files of the project that are written, or were. `folder` has copies of the old ones and the new ones until nobody needs them. */
export type Writing = { project: Checkout; paths: readonly string[]; folder: string }

const oldFiles = ({ folder }: Writing) => join(folder, 'old')
const newFiles = ({ folder }: Writing) => join(folder, 'new')

/** Rejects when the project's files are not those of `from`, with respect to what changes between both. Nothing is written yet. */
export async function prepareWriting(
  project: Checkout,
  repository: SpaceRepository,
  { from, to, folder }: { from: string; to: string; folder: string },
): Promise<Writing> {
  const changes = await repository.compare(from, to)
  await refuseIfChangedMeanwhile(project, changes)
  const writing = { project, paths: changes.map(({ path }) => path), folder }
  try {
    await copyFiles(project.root, writing.paths, oldFiles(writing))
    const incoming = changes.filter(({ status }) => status !== 'D').map(({ path }) => path)
    await checkOut(project, repository, { tree: to, paths: incoming, folder: newFiles(writing) })
  } catch (error) {
    await rm(folder, { recursive: true, force: true })
    throw error
  }
  return writing
}

/** With the line ends and the user's own filters that the new state asks for itself, as when git switches to it. */
async function checkOut(
  project: Checkout,
  repository: SpaceRepository,
  { tree, paths, folder }: { tree: string; paths: readonly string[]; folder: string },
): Promise<void> {
  await mkdir(folder, { recursive: true })
  const index = join(folder, '..', 'index')
  const variables = {
    ...withoutRemotes,
    GIT_DIR: project.ownData,
    GIT_WORK_TREE: folder,
    GIT_INDEX_FILE: index,
    GIT_ALTERNATE_OBJECT_DIRECTORIES: join(repository.folder, 'objects'),
  }
  const options = { variables, settings: await withoutFilters(project), input: paths.map((path) => `${path}\0`).join('') }
  await runGit(folder, [...withoutPrograms, 'read-tree', tree], options)
  const result = await tryGit(folder, [...withoutPrograms, 'checkout-index', '-z', '--stdin'], options)
  await rm(index, { force: true })
  if (!result.isFine) {
    const reason = describeMessages(result.messages)
    throw new SpaceError('changes_do_not_apply', `Nothing was written. ${reason}`, { reason })
  }
}

/** All of them, or none. Where not even that works out, `takeBack` can be called later. */
export async function write(writing: Writing): Promise<void> {
  const {
    project: { root },
    paths,
  } = writing
  const way = { paths, from: oldFiles(writing), to: newFiles(writing) }
  await exchangeFiles(root, way).catch(async (error: Error) => {
    await exchangeBack(root, { paths, from: way.to, to: way.from }).catch(() => {
      throw new SpaceError('changes_partly_applied', `Only a part of the changes could be written. ${error.message}`)
    })
    const { code } = describeFailure(error, 'changes_do_not_apply')
    throw new SpaceError(
      code,
      `Nothing was written. ${code === 'disk_full' ? 'The disk is full. Make room, then try again.' : error.message}`,
      { reason: error.message },
    )
  })
}

async function exchangeBack(root: string, way: Parameters<typeof exchangeFiles>[1]): Promise<void> {
  // What somebody else has put there was not written from here.
  const others = new Set(await findEdited(root, way))
  await exchangeFiles(root, { ...way, paths: way.paths.filter((path) => !others.has(path)) })
}

/** Gives the project the files that it had before, to the letter. Refuses where somebody has changed them since. */
export async function takeBack(writing: Writing): Promise<void> {
  const {
    project: { root },
    paths,
  } = writing
  const way = { paths, from: newFiles(writing), to: oldFiles(writing) }
  const edited = await findEdited(root, way)
  if (edited.length > 0) {
    throw new SpaceError(
      'changes_do_not_apply',
      `Nothing was taken back, because you have changed ${edited.length === 1 ? edited[0] : `${edited.length} of these files`} since.`,
      {
        changedMeanwhile: describePaths(edited),
        reason: joinNames(edited),
      },
    )
  }
  await exchangeFiles(root, way)
}

/** How far a writing came that nobody saw the end of. */
export async function readProgress(writing: Writing): Promise<'none' | 'all' | 'some'> {
  const {
    project: { root },
    paths,
  } = writing
  if (await isAllAsIn(root, paths, newFiles(writing))) return 'all'
  return (await isAllAsIn(root, paths, oldFiles(writing))) ? 'none' : 'some'
}
