/*
 * Turns a parsed JSON value into a tree of nodes, and that tree into the rows to draw. Building
 * walks depth first until a limit is reached; flattening then lists parents before their children
 * and goes only into nodes that the caller calls open. The preview words a single row from its
 * node alone, relying on `childCount` where children were left out.
 */
import { byCount } from '../../i18n/plural-forms'
import type { Translate } from '../../i18n/translate'
export type JsonTreeNode = {
  /** Made from the path, such as `root.items[2]["first name"]`. */
  id: string
  key: string
  value: unknown
  type: 'string' | 'number' | 'boolean' | 'null' | 'object' | 'array'
  depth: number
  isExpandable: boolean
  childCount?: number
  /** Missing at the greatest depth. */
  children?: JsonTreeNode[]
}

export type JsonTreeLimits = { maxNodes: number; maxDepth: number }

/** What lies beyond the limits is left out. */
export function buildJsonTree(data: unknown, { maxNodes, maxDepth }: JsonTreeLimits = { maxNodes: 200_000, maxDepth: 64 }): JsonTreeNode {
  // Shared by the whole recursion, so `maxNodes` holds for the tree and not for each branch.
  let count = 0
  function build(value: unknown, key: string, id: string, depth: number): JsonTreeNode {
    count += 1
    const type = typeOf(value)
    const node: JsonTreeNode = { id, key, value, type, depth, isExpandable: type === 'object' || type === 'array' }
    if (!node.isExpandable) return node
    const entries = Object.entries(value as object)
    // Without `children` such a node can't be opened, although `isExpandable` stays true.
    if (depth >= maxDepth) return { ...node, childCount: entries.length }
    // The count is checked before each child, so a large early branch can use up the nodes of its
    // later siblings.
    const children = entries.flatMap(([name, child]) => (count < maxNodes ? build(child, name, id + pathStep(name), depth + 1) : []))
    return { ...node, childCount: entries.length, children }
  }
  return build(data, 'root', 'root', 0)
}

function typeOf(value: unknown): JsonTreeNode['type'] {
  if (value === null) return 'null'
  if (Array.isArray(value)) return 'array'
  return typeof value === 'bigint' ? 'number' : (typeof value as JsonTreeNode['type'])
}

function pathStep(key: string): string {
  if (/^\d+$/.test(key)) return `[${key}]`
  return /^[a-z_$][\w$]*$/i.test(key) ? `.${key}` : `[${JSON.stringify(key)}]`
}

export type JsonTreeRowData = { node: JsonTreeNode; isExpanded: boolean }

export function flattenJsonTree(root: JsonTreeNode, isOpen: (node: JsonTreeNode) => boolean): JsonTreeRowData[] {
  const rows: JsonTreeRowData[] = []
  function visit(node: JsonTreeNode): void {
    // Empty objects and arrays are never expanded, whatever `isOpen` answers.
    const isExpanded = Boolean(node.children?.length) && isOpen(node)
    rows.push({ node, isExpanded })
    if (isExpanded) node.children?.forEach(visit)
  }
  visit(root)
  return rows
}

const longestPreview = 60

export function jsonValuePreview({ type, value, childCount = 0 }: JsonTreeNode, t: Translate): string {
  if (type === 'object') return `{${t(byCount(childCount, 'jsonTreeView.itemSingle', 'jsonTreeView.itemPlural'), { count: childCount })}}`
  if (type === 'array') return `[${childCount}]`
  if (typeof value !== 'string') return String(value)
  // 60 characters are shown whole; 61 become the first 57 and three dots.
  return `"${value.length > longestPreview ? `${value.slice(0, longestPreview - 3)}...` : value}"`
}
