import { groupBy } from '../../lib/collections'

// Folders name their parents, and what several devices wrote may have gaps and loops. Every folder is shown once all the same.

type Folder = { id: string; parentId?: string | null }

export function indexFolderChildren<Item extends Folder>(folders: readonly Item[]): (folder: Folder) => readonly Item[] {
  const byParent = groupBy(folders, ({ parentId }) => parentId)
  return ({ id }) => byParent.get(id) ?? []
}

/** The folder and all that lie in it, each before its own. */
export function listFolderFamily<Item extends Folder>(folder: Item, childrenOf: (folder: Folder) => readonly Item[]): Item[] {
  const family = new Set<Item>()
  const waiting = [folder]
  for (let next = waiting.pop(); next; next = waiting.pop()) {
    if (family.has(next)) continue
    family.add(next)
    waiting.push(...childrenOf(next).toReversed())
  }
  return [...family]
}

/** Where drawing starts: the folders without a parent, then one of each loop. */
export function orderFolderRoots<Item extends Folder>(folders: readonly Item[]): Item[] {
  const ids = new Set(folders.map(({ id }) => id))
  const childrenOf = indexFolderChildren(folders)
  const reached = new Set<Item>()
  return [...folders.filter(({ parentId }) => !parentId || !ids.has(parentId)), ...folders].filter((folder) => {
    if (reached.has(folder)) return false
    for (const member of listFolderFamily(folder, childrenOf)) reached.add(member)
    return true
  })
}

type Visibility = {
  archivedBucket: boolean
  /** Given while searching; `nodeCount` then counts only the sessions that match. */
  matchesName?: (name: string) => boolean
}

export function selectVisibleFolders(
  folders: readonly (Folder & { name: string; nodeCount: number })[],
  { archivedBucket, matchesName }: Visibility,
): Set<string> {
  const byId = new Map(folders.map((folder) => [folder.id, folder]))
  const childrenOf = indexFolderChildren(folders)
  const isAstray = (folder: Folder) => {
    if (folder.parentId && !byId.has(folder.parentId)) return true
    const seen = new Set<Folder>()
    let above: Folder | undefined = folder
    for (; above && !seen.has(above); above = byId.get(above.parentId ?? '')) seen.add(above)
    return above !== undefined
  }
  const showsByItself = (folder: (typeof folders)[number]) => {
    return isAstray(folder) || folder.nodeCount > 0 || (!archivedBucket && (matchesName?.(folder.name) ?? true))
  }
  return new Set(folders.filter((folder) => listFolderFamily(folder, childrenOf).some(showsByItself)).map(({ id }) => id))
}
