import { getGitStatus } from '../../git/api/repository-api'
import { isPathWithin, parentDirectory, pathBaseName, relativePath, resolvePath } from '../../lib/paths'
import { getRuntimeApis } from '../../runtime/apis'
import { isOnFile } from '../../sessions/drafts/commented-files'
import { readRepository } from '../../sessions/worktrees/read-repository'
import type { InlineCommentDraft } from '../../sync/comment-draft-storage'
import { findCommentedLines } from './commented-lines'
import { locateSelection } from './locate-selection'

type UpdatedComment = InlineCommentDraft & { isOutdated?: boolean; isInOtherCheckout?: boolean }

/** In milliseconds. A message doesn't wait longer for better numbers. */
const longestWait = 1_000
/** The agent would look for a file that is gone. */
const longestSearch = 5_000

/**
 * The lines of comments on files as these are on the disk. They may have been changed or moved while no view showed them, and nobody
 * followed the lines. `isOutdated`: they are not there any more. `isInOtherCheckout`: they never were in the one of `directory`.
 * Never rejects.
 */
export async function updateCommentedLines(drafts: readonly InlineCommentDraft[], directory: string): Promise<UpdatedComment[]> {
  const texts = new Map<string, Promise<readonly string[] | null>>()
  const readLines = (path: string) => {
    if (!texts.has(path)) texts.set(path, readLinesOnDisk(path, directory))
    return texts.get(path)!
  }
  const update = async (draft: InlineCommentDraft, isMoved = false): Promise<UpdatedComment> => {
    if (!isOnFile(draft)) return draft
    if (!isPathWithin(resolvePath(directory, draft.fileLabel), directory)) return bringIntoCheckout(draft, directory)
    if (draft.side === 'original') return draft
    const lines = await readLines(resolvePath(directory, draft.fileLabel))
    if (!lines) return draft
    if (draft.source === 'file-quote') {
      // It needs no lines, for it has the words themselves.
      const { start, end } = locateSelection(lines.join('\n'), draft.code) ?? { start: 0, end: 0 }
      return { ...draft, startLine: start, endLine: end }
    }
    const found = findCommentedLines([{ start: 1, lines }], draft)
    if (found) return { ...draft, startLine: found.start, endLine: found.end }
    // A file that is gone reads as an empty one.
    const fileLabel = lines.join('') === '' && !isMoved ? await inTime(findMovedFile(draft.fileLabel, directory), longestSearch) : null
    return fileLabel === null ? { ...draft, isOutdated: true } : update({ ...draft, fileLabel }, true)
  }
  return Promise.all(drafts.map((draft) => update(draft)))
}

/** Of a comment that was written in another checkout of the same repository, the file in this one; any other stays with its file. */
async function bringIntoCheckout(draft: InlineCommentDraft, directory: string): Promise<UpdatedComment> {
  const path = resolvePath(directory, draft.fileLabel)
  // Worth a longer wait: the agent would change the file in the other checkout.
  const [own, other] =
    (await inTime(Promise.all([directory, parentDirectory(path) ?? path].map(readRepository)), longestSearch))?.map(
      ({ repository }) => repository,
    ) ?? []
  if (!own || own.projectDirectory !== other?.projectDirectory || own.worktreeRoot === other.worktreeRoot) return draft
  const place = resolvePath(own.worktreeRoot, relativePath(path, other.worktreeRoot))
  const [here, there] = await Promise.all([
    readLinesOnDisk(place, own.worktreeRoot, longestSearch),
    readLinesOnDisk(path, other.worktreeRoot, longestSearch),
  ])
  const isSame = here !== null && here.join('\n') === there?.join('\n')
  const found = isSame ? { start: draft.startLine, end: draft.endLine } : here && findCommentedLines([{ start: 1, lines: here }], draft)
  if (!found) return { ...draft, isInOtherCheckout: true }
  return { ...draft, fileLabel: relativePath(place, directory), startLine: found.start, endLine: found.end }
}

/** Git only tells of renames that are staged. Before that, the one new file of the same name is taken for it. */
async function findMovedFile(label: string, directory: string): Promise<string | null> {
  const [{ files }, { repository }] = await Promise.all([getGitStatus(directory), readRepository(directory)])
  const placeOf = (path: string) => resolvePath(repository?.worktreeRoot ?? directory, path)
  const former = resolvePath(directory, label)
  // The file is still there, and somebody has emptied it.
  if (files.some(({ path, index, working_dir: working }) => placeOf(path) === former && index !== 'D' && working !== 'D')) return null
  const [moved, ...others] = files.filter(({ path, from, index }) => {
    return from
      ? placeOf(from) === former
      : ['?', 'A'].includes(index) && placeOf(path) !== former && pathBaseName(path) === pathBaseName(former)
  })
  return moved && others.length === 0 ? relativePath(placeOf(moved.path), directory) : null
}

async function readLinesOnDisk(path: string, directory: string, longest = longestWait): Promise<readonly string[] | null> {
  if (!isPathWithin(path, directory)) return null
  const reading = getRuntimeApis()?.files?.readFile?.(path, { directory, optional: true })
  return reading
    ? inTime(
        reading.then(({ content }) => content.split(/\r?\n/)),
        longest,
      )
    : null
}

function inTime<Result>(work: Promise<Result>, longest = longestWait): Promise<Result | null> {
  return Promise.race([work.catch(() => null), new Promise<null>((resolve) => setTimeout(() => resolve(null), longest))])
}
