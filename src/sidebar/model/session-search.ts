import type { SessionFolder } from '../../contract/session-folders'
import { hasSameItems } from '../../lib/collections'
import { foldText } from '../../lib/fold-text'
import { normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { foldTree, listInPreorder, type SessionNode } from './session-node'
import type { SidebarGroup } from './sidebar-group'

/** One query. It remembers what it found in each tree, so that asking again costs nothing and answers the same objects. */
export type SessionSearch = {
  /** For names of groups and folders. A search for an id matches none. */
  matchesText(text: string): boolean
  /** A session that matches stays with all its children, another one with those that do. Null: nothing matches. */
  filterNode(node: SessionNode): SessionNode | null
  countMatches(node: SessionNode): number
}

const nothing = { node: null, count: 0 }

/** Every word of the query must occur. One that begins with "ses_" asks for the session with that id. */
export function createSessionSearch(text: string, untitled: string): SessionSearch {
  const query = foldText(text.trim())
  const isIdSearch = query.startsWith('ses_')
  const words = query.split(/\s+/)
  const matchesText = (candidate: string) => {
    const lowered = foldText(candidate)
    return !isIdSearch && words.every((word) => lowered.includes(word))
  }
  /** By folder, the words that its path does not hold: those must be in the title. */
  const wordsLeft = new Map<string, string[]>()
  const matches = ({ id, title, directory }: SessionRecord) => {
    if (isIdSearch) return id.toLowerCase() === query
    if (!wordsLeft.has(directory)) {
      const path = foldText(normalizePath(directory))
      wordsLeft.set(
        directory,
        words.filter((word) => !path.includes(word)),
      )
    }
    const lowered = foldText(title.trim() || untitled)
    return wordsLeft.get(directory)!.every((word) => lowered.includes(word))
  }

  const prune = (root: SessionNode) =>
    foldTree<SessionNode, SessionNode | null>(
      root,
      ({ children }) => children,
      (node, pruned) => {
        if (matches(node.session)) return node
        const children = pruned.filter((child) => child !== null)
        if (children.length === 0) return null
        return hasSameItems(children, node.children) ? node : { ...node, children }
      },
    )

  const found = new WeakMap<SessionNode, { node: SessionNode | null; count: number }>()
  const search = (root: SessionNode) => {
    let result = found.get(root)
    if (!result && root.children.length === 0) found.set(root, (result = matches(root.session) ? { node: root, count: 1 } : nothing))
    if (!result) {
      const node = prune(root)
      result = { node, count: node ? listInPreorder([node]).filter(({ session }) => matches(session)).length : 0 }
      found.set(root, result)
    }
    return result
  }
  return { matchesText, filterNode: (node) => search(node).node, countMatches: (node) => search(node).count }
}

export type GroupSearchData = {
  filteredNodes: readonly SessionNode[]
  /** Sessions, folders and the group itself. */
  matchCount: number
}

/** `shownElsewhere`: sessions that the search lists above the projects. They are neither listed nor counted twice. */
export function searchGroup(
  group: SidebarGroup,
  folders: readonly Pick<SessionFolder, 'name' | 'sessionIds'>[],
  search: SessionSearch,
  shownElsewhere: ReadonlySet<string>,
): GroupSearchData {
  const own = group.sessions.filter(({ session }) => !shownElsewhere.has(session.id))
  const sessionCount = own.reduce((sum, node) => sum + search.countMatches(node), 0)
  const foundFolders = folders.filter(({ name }) => search.matchesText(name))
  // Somebody who looks for a folder looks for what is in it.
  const filed = new Set(foundFolders.flatMap(({ sessionIds }) => sessionIds))
  const groupMatches = search.matchesText([group.label, group.branch, group.description, group.directory].join(' '))
  const filteredNodes = own.map((node) => (filed.has(node.session.id) ? node : search.filterNode(node))).filter((node) => node !== null)
  return { filteredNodes, matchCount: sessionCount + foundFolders.length + Number(groupMatches) }
}
