import type { DirectoryEntry } from '../../runtime/files/files-api'

export type TreeNode = { name: string; path: string; type: 'file' | 'directory'; isLink?: true; size?: number }

/** What is known of one folder. After a failed listing the nodes are those of the last good one. */
export type TreeFolder = {
  nodes: readonly TreeNode[]
  /** Of what else lies there, and has no path that the application could use. */
  unusableNames?: readonly string[]
  error?: string
  isMissing?: boolean
  /** When an entry last came or went, as far as this listing knows. */
  mtimeMs?: number
}

type Place = { key: string; depth: number }
export type TreeNodeRow = Place & {
  kind: 'node'
  node: TreeNode
  isExpanded: boolean
  /** Open, and not listed yet. */
  isLoading: boolean
  /** Among its siblings, from 1. */
  position: number
  siblingCount: number
}
export type TreeErrorRow = Place & { kind: 'error'; directory: string; message: string }
export type TreeUnusableRow = Place & { kind: 'unusable'; name: string }
export type TreeRow = TreeNodeRow | TreeErrorRow | TreeUnusableRow

/** Folders first; the server has sorted them by name. */
export function toTreeNodes(entries: readonly DirectoryEntry[]): TreeNode[] {
  const nodes = entries.map(({ isDirectory, ...entry }): TreeNode => ({ ...entry, type: isDirectory ? 'directory' : 'file' }))
  return [...nodes.filter(({ type }) => type === 'directory'), ...nodes.filter(({ type }) => type === 'file')]
}

export function sameFileEntries(one: readonly TreeNode[], other: readonly TreeNode[]): boolean {
  if (one === other) return true
  return (
    one.length === other.length &&
    one.every(({ path, type, isLink, size }, index) => {
      const node = other[index]!
      return path === node.path && type === node.type && isLink === node.isLink && size === node.size
    })
  )
}

type Tree = { root: string; folders: ReadonlyMap<string, TreeFolder>; expandedPaths: ReadonlySet<string>; showHidden: boolean }

/** What the tree shows, from top to bottom. `unlisted`: the open folders of which nothing is known yet. */
export function flattenFileTree({ root, folders, expandedPaths, showHidden }: Tree): { rows: TreeRow[]; unlisted: string[] } {
  const rows: TreeRow[] = []
  const unlisted: string[] = []
  const isShown = (name: string) => showHidden || !name.startsWith('.')
  const add = (directory: string, depth: number) => {
    const folder = folders.get(directory)
    if (!folder) return void unlisted.push(directory)
    if (folder.error !== undefined && depth > 0) {
      rows.push({ kind: 'error', key: `error:${directory}`, directory, depth, message: folder.error })
    }
    const nodes = folder.nodes.filter(({ name }) => isShown(name))
    nodes.forEach((node, index) => {
      const isExpanded = node.type === 'directory' && expandedPaths.has(node.path)
      const isLoading = isExpanded && !folders.has(node.path)
      const place = { position: index + 1, siblingCount: nodes.length }
      rows.push({ kind: 'node', key: node.path, node, depth, isExpanded, isLoading, ...place })
      if (isExpanded) add(node.path, depth + 1)
    })
    for (const name of folder.unusableNames?.filter(isShown) ?? [])
      rows.push({ kind: 'unusable', key: `unusable:${directory}/${name}`, name, depth })
  }
  add(root, 0)
  return { rows, unlisted }
}

/** The file or folder of the row in which something happened. */
export function findNode(rows: readonly TreeRow[], target: EventTarget): TreeNode | null {
  const path = target instanceof Element ? target.closest<HTMLElement>('[data-file-tree-path]')?.dataset.fileTreePath : undefined
  const row = path && rows.find(({ key }) => key === path)
  return row && row.kind === 'node' ? row.node : null
}
