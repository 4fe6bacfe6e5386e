import { groupBy } from '../../lib/collections'
import { compareNames } from '../../lib/compare-names'

// Changed files as the folders they lie in. A chain of folders that hold nothing else is one row.

export type TreeRow<File> =
  | { kind: 'directory'; path: string; label: string; depth: number; files: readonly File[]; isOpen: boolean }
  | { kind: 'file'; file: File; depth: number }

/** Everything is open but `closed`, so that what is new can be seen. */
export function flattenChangesTree<File extends { path: string }>(files: readonly File[], closed: ReadonlySet<string>): TreeRow<File>[] {
  const rows: TreeRow<File>[] = []
  visit(files, '', 0)
  return rows

  function visit(inside: readonly File[], folder: string, depth: number): void {
    const [direct, below] = split(inside, folder)
    for (const [name, entries] of [...below].sort(([one], [other]) => compareNames(one, other))) {
      const path = commonFolder(entries, `${folder}${name}/`)
      const isOpen = !closed.has(path)
      rows.push({ kind: 'directory', path, label: path.slice(folder.length, -1), depth, files: entries, isOpen })
      if (isOpen) visit(entries, path, depth + 1)
    }
    const sorted = direct.sort((one, other) => compareNames(one.path, other.path))
    for (const file of sorted) rows.push({ kind: 'file', file, depth })
  }
}

function split<File extends { path: string }>(files: readonly File[], folder: string): [File[], Map<string, File[]>] {
  const isBelow = ({ path }: File) => path.includes('/', folder.length)
  const below = groupBy(files.filter(isBelow), ({ path }) => path.slice(folder.length, path.indexOf('/', folder.length)))
  return [files.filter((file) => !isBelow(file)), below]
}

/** The deepest folder that holds them all. Folders end in "/". */
function commonFolder(files: readonly { path: string }[], folder: string): string {
  const [first] = files
  const end = first!.path.indexOf('/', folder.length)
  const next = end < 0 ? null : first!.path.slice(0, end + 1)
  return next && files.every(({ path }) => path.startsWith(next)) ? commonFolder(files, next) : folder
}
