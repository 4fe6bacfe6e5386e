import type { FileDiffInfo } from '@opencode/client'
import type { ChangedFile, ChangedLines, GitStatus } from '../../contract/git'
import type { CommitFile } from '../../contract/git-history'
import { isStaged } from '../../git/changes/changes-rows'
import { describeFileStatus, type FileStatus } from '../../git/changes/file-status'
import { nameFile, type RepositoryPlace } from '../../git/state/repository-place'
import { compareNames } from '../../lib/compare-names'
import { isPathWithin, relativePath, resolvePath } from '../../lib/paths'
import type { WholeFiles } from '../diff/patch-file-diff'

/** A changed file of any scope. */
export type ReviewFile = {
  /** As its source names it: git from the top of the repository, the last turn from the project. */
  path: string
  /** From the folder of the chat, as its agent finds it. */
  label: string
  /** On the disk. */
  place: string
  status: FileStatus
  /** Unknown until they are counted. */
  lines?: { insertions: number; deletions: number }
  isDeleted: boolean
  /** What git says of it; missing in the last turn, which brings its own patch. */
  change?: ChangedFile
  patch?: string
  /** Reads the unchanged lines that the patch leaves out. Without it they can't be shown. */
  loadWholeFiles?: () => Promise<WholeFiles>
}

/** As the reader sees it: what git names reads as in the view of git, so no two files have the same name. */
export const shownPathOf = ({ path, label, change }: ReviewFile): string => (change ? path : label)

/** What a diff must know of it. */
export type FileChange = Omit<ReviewFile, 'label' | 'place'>

export type RepositoryScope = 'working' | 'staged'

export function listRepositoryFiles(
  { files }: GitStatus,
  changedLines: ChangedLines | undefined,
  scope: RepositoryScope,
  repository: RepositoryPlace,
): ReviewFile[] {
  const isListed = scope === 'staged' ? isStaged : ({ working_dir: letter }: ChangedFile) => letter !== ' '
  return listFiles(files.filter(isListed), (path) => changedLines?.[scope][path], scope === 'staged', repository)
}

/** Of a commit, or of all that a branch has over another one. */
export function listComparedFiles(files: readonly CommitFile[], repository: RepositoryPlace): ReviewFile[] {
  const changes = files.map(({ path, from, change }): ChangedFile => ({ path, from, index: ' ', working_dir: change }))
  const lines = new Map(files.map((file) => [file.path, file]))
  return listFiles(changes, (path) => lines.get(path), false, repository)
}

function listFiles(
  changes: readonly ChangedFile[],
  linesOf: (path: string) => ReviewFile['lines'],
  isInIndex: boolean,
  repository: RepositoryPlace,
): ReviewFile[] {
  return sortByName(
    changes.map((change): ReviewFile => {
      const { path } = change
      return {
        path,
        ...nameFile(repository, path),
        status: describeFileStatus(change, isInIndex),
        lines: linesOf(path),
        isDeleted: (isInIndex ? change.index : change.working_dir) === 'D',
        change,
      }
    }),
  )
}

const turnLetters: Record<FileDiffInfo['status'], string> = { added: 'A', deleted: 'D', modified: 'M' }

export function listTurnFiles(diffs: readonly FileDiffInfo[], directory: string): ReviewFile[] {
  return sortByName(
    diffs
      .filter(({ file }) => file)
      .map(({ file, status, additions, deletions, patch }): ReviewFile => {
        const place = resolvePath(directory, file)
        const letter = turnLetters[status] ?? 'M'
        return {
          path: file,
          label: isPathWithin(place, directory) ? relativePath(place, directory) : file,
          place,
          status: describeFileStatus({ path: file, index: ' ', working_dir: letter }, false),
          lines: { insertions: additions, deletions },
          isDeleted: letter === 'D',
          patch,
        }
      }),
  )
}

function sortByName(files: ReviewFile[]): ReviewFile[] {
  return files.sort((one, other) => compareNames(shownPathOf(one), shownPathOf(other)))
}

/** `path` may be relative to the folder of the chat. */
export function findReviewFile(files: readonly ReviewFile[] | null | undefined, path: string, directory: string): ReviewFile | undefined {
  const wanted = resolvePath(directory, path)
  return files?.find(({ place }) => place === wanted)
}
