import { normalizePath } from '../../lib/paths'
import type { SessionRecord } from '../../runtime/opencode/records'
import { projectName, type ProjectRecord } from '../projects/project-records'
import { resolveSessionDirectory } from '../../sync/session-records'
import type { WorktreeRecord } from '../worktrees/worktree-records'

// What lists of sessions call projects, worktrees and the groups between them.

/** Nothing without a project. `home`: that folder is called "~". */
export function projectDisplayLabel(project: Pick<ProjectRecord, 'label' | 'path'> | null | undefined, home?: string): string | undefined {
  return project ? projectName(project, home) : undefined
}

/** Branches and the folders made for them are often written differently, and mean the same. */
export function normalizeBranchLabel(text: string): string {
  return text
    .toLowerCase()
    .replace(/^opencode[/-]?/, '')
    .replace(/[-_]/g, '')
    .trim()
}

function labelDiffersFromBranch(label: string, branch: string): boolean {
  return label !== '' && normalizeBranchLabel(label) !== normalizeBranchLabel(branch)
}

/** `branch`: the one that is checked out now. It names the worktree unless the worktree has a name of its own. */
export function worktreeDisplayLabel(
  { label, name, branch: recorded }: Partial<Pick<WorktreeRecord, 'label' | 'name' | 'branch'>>,
  branch: string | null | undefined,
  fallback: string,
): string {
  const own = label || name || fallback
  if (!branch) return own
  const isNamedAfterBranch = !recorded?.trim() || (Boolean(label) && !labelDiffersFromBranch(label ?? '', recorded))
  return isNamedAfterBranch ? branch : own
}

/** The group of a project's archived sessions. */
export function archivedGroupKey(projectRoot: string): string {
  return `__archived__:${normalizePath(projectRoot)}`
}

/** The folder that a session works in, seen from its project. */
export function worktreeGroupLabel(session: Pick<SessionRecord, 'directory' | 'project'>, projectRoot: string): string {
  const directory = resolveSessionDirectory(session)
  const root = normalizePath(projectRoot)
  if (!directory) return 'unassigned'
  if (directory === root) return 'project root'
  const place = root && directory.startsWith(`${root}/`) ? directory.slice(root.length) : directory
  return place.split('/').findLast(Boolean) ?? 'unassigned'
}

type SessionNode = { session: { id: string }; children: readonly SessionNode[] }

/** The sessions above one, from the root down; null when it is in none of the trees. */
export function findSessionAncestors(roots: readonly { node: SessionNode }[], sessionId: string): string[] | null {
  const search = ({ session, children }: SessionNode, above: string[]): string[] | null => {
    if (session.id === sessionId) return above
    for (const child of children) {
      const found = search(child, [...above, session.id])
      if (found) return found
    }
    return null
  }
  for (const { node } of roots) {
    const found = search(node, [])
    if (found) return found
  }
  return null
}
