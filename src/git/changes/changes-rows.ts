import type { ChangedFile, ChangedLines, GitStatus, LineCounts } from '../../contract/git'
import { compareNames } from '../../lib/compare-names'
import { flattenChangesTree } from './changes-tree'

export type ChangesGroupId = 'conflicts' | 'staged' | 'working'
/** A change that is looked at. */
export type ViewedFile = { path: string; group: ChangesGroupId }
export type ChangesGroup = { id: ChangesGroupId; files: readonly ChangedFile[] }

/** A file of which only a part is staged is in two groups. They stand in the order of the review: git puts capital letters first. */
export function groupChanges(changed: readonly ChangedFile[]): ChangesGroup[] {
  const files = changed.toSorted((one, other) => compareNames(one.path, other.path))
  const isConflict = ({ index }: ChangedFile) => index === 'U'
  const groups: ChangesGroup[] = [
    { id: 'conflicts', files: files.filter(isConflict) },
    { id: 'staged', files: files.filter(isStaged) },
    { id: 'working', files: files.filter((file) => file.working_dir !== ' ' && !isConflict(file)) },
  ]
  // Staged files have their place from the start: if it came with the first one, the next would slip away from under the pointer.
  const isStaging = groups[2]!.files.length > 0
  return groups.filter(({ id, files: { length } }) => length > 0 || (id === 'staged' && isStaging))
}

/** The files that were shown, as they are now, and none that has come since. Both lists are in the same order. */
export function keepPlaces(shown: readonly ChangedFile[], files: readonly ChangedFile[]): readonly ChangedFile[] {
  if (shown.length === files.length && shown.every(({ path }, index) => path === files[index]!.path)) return files
  const now = new Map(files.map((file) => [file.path, file]))
  const renamed = new Set(files.map(({ from }) => from))
  return shown.flatMap((file) => now.get(file.path) ?? (renamed.has(file.path) ? [] : file))
}

export function isStaged({ index }: ChangedFile): boolean {
  return index !== ' ' && index !== '?' && index !== 'U'
}

/** What has just been staged or unstaged as a whole keeps its numbers until git has counted again. */
export function findChangedLines(lines: ChangedLines, file: ChangedFile, group: ChangesGroupId): LineCounts[string] | undefined {
  const [side, other] = group === 'staged' ? (['staged', 'working'] as const) : (['working', 'staged'] as const)
  const isWhole = isStaged(file) !== (file.working_dir !== ' ')
  return lines[side][file.path] ?? (isWhole ? lines[other][file.path] : undefined)
}

/** What the next commit takes: the staged files, or all when none is. Whoever amends one without staging anything corrects its message. */
export function filesToCommit(
  { files, attentionReason }: GitStatus,
  isAmending: boolean,
): { files: readonly ChangedFile[]; areStaged: boolean } {
  const staged = files.filter(isStaged)
  if (staged.length > 0 || isAmending || attentionReason || files.some(({ index }) => index === 'U'))
    return { files: staged, areStaged: true }
  return { files: files.filter(({ nested }) => nested !== 'repository'), areStaged: false }
}

/** The files that can be staged with many others: neither another repository nor a conflict, which is solved by hand. */
export function inBulk(files: readonly ChangedFile[]): string[] {
  return files.flatMap(({ path, index, nested }) => (nested === 'repository' || index === 'U' ? [] : path))
}

/** The changes of a submodule are taken back where it is a project. */
export function revertedInBulk(files: readonly ChangedFile[]): string[] {
  return inBulk(files.filter(({ nested }) => !nested))
}

export type ChangesRow =
  | { kind: 'header'; key: string; group: ChangesGroup; isOpen: boolean }
  | {
      kind: 'directory'
      key: string
      group: ChangesGroup
      path: string
      label: string
      depth: number
      files: readonly ChangedFile[]
      isOpen: boolean
    }
  | { kind: 'file'; key: string; group: ChangesGroup; file: ChangedFile; depth: number }

/** `closed` holds the keys of groups and folders. */
export function buildChangesRows(groups: readonly ChangesGroup[], isTree: boolean, closed: ReadonlySet<string>): ChangesRow[] {
  return groups.flatMap((group): ChangesRow[] => {
    const isOpen = !closed.has(group.id)
    const header: ChangesRow = { kind: 'header', key: group.id, group, isOpen }
    if (!isOpen) return [header]
    if (!isTree)
      return [header, ...group.files.map((file): ChangesRow => ({ kind: 'file', key: `${group.id} ${file.path}`, group, file, depth: 0 }))]
    const closedFolders = new Set([...closed].flatMap((key) => (key.startsWith(`${group.id} `) ? key.slice(group.id.length + 1) : [])))
    return [
      header,
      ...flattenChangesTree(group.files, closedFolders).map((row): ChangesRow => {
        return row.kind === 'file'
          ? { ...row, key: `${group.id} ${row.file.path}`, group }
          : { ...row, key: `${group.id} ${row.path}`, group }
      }),
    ]
  })
}

/** The row that takes the place of one that is gone: the next or else the last one of its group. Null: it is still there. */
export function findNeighbour(former: readonly ChangesRow[], rows: readonly ChangesRow[], key: string | null): string | null {
  const index = key === null ? -1 : former.findIndex((row) => row.key === key)
  const gone = former[index]
  if (!gone || rows.some((row) => row.key === key)) return null
  const keys = new Set(rows.map((row) => row.key))
  const isThere = (row: ChangesRow) => keys.has(row.key)
  const isAlike = (row: ChangesRow) => isThere(row) && row.kind === 'file' && row.group.id === gone.group.id
  const [before, after] = [former.slice(0, index), former.slice(index + 1)]
  return (after.find(isAlike) ?? before.findLast(isAlike) ?? after.find(isThere) ?? before.findLast(isThere) ?? rows[0])?.key ?? null
}
