import { normalizeCandidatePath, normalizePath } from './paths'

// Tables by path, and finding in them what a path belongs to.

/** The items by their paths, without that of the root. Of two with one path the first counts. */
export function indexByNormalizedPath<Item extends { path?: string | null }>(items: Iterable<Item>, rootPath: string): Map<string, Item> {
  const root = normalizePath(rootPath)
  const found = new Map<string, Item>()
  for (const item of items) {
    const path = normalizePath(item.path) || item.path
    if (path && path !== root && !found.has(path)) found.set(path, item)
  }
  return found
}

type PathProject = { normalizedPath: string }

/** Every worktree with the project it belongs to, by its path. `worktreesByProject`: by the project's path. */
export function mapWorktreePathsToProjects<Worktree extends { path: string }, Project extends PathProject>(
  worktreesByProject: ReadonlyMap<string, readonly Worktree[]>,
  projects: readonly Project[],
): Map<string, { meta: Worktree; project: Project }> {
  const found = new Map<string, { meta: Worktree; project: Project }>()
  for (const [key, worktrees] of worktreesByProject) {
    const root = normalizeCandidatePath(key)
    const project = root && projects.find(({ normalizedPath }) => normalizePath(normalizedPath) === root)
    if (!project) continue
    for (const [path, meta] of indexByNormalizedPath(worktrees, root)) {
      if (!found.has(path)) found.set(path, { meta, project })
    }
  }
  return found
}

/** The entry of the nearest folder that a path is or lies in. */
export function findLongestPathPrefixMatch<Value>(path: string, entries: ReadonlyMap<string, Value>): Value | undefined {
  let nearest: [key: string, value: Value] | undefined
  for (const entry of entries) {
    const [key] = entry
    const isWithin = path === key || path.startsWith(key.endsWith('/') ? key : `${key}/`)
    if (isWithin && key.length > (nearest?.[0].length ?? -1)) nearest = entry
  }
  return nearest?.[1]
}

/** The label of a path, else that of another one, else the given one. */
export function pickPathLabel(
  path: string,
  fallbackPath: string | null | undefined,
  defaultLabel: string | null | undefined,
  labels: ReadonlyMap<string, string>,
): string | undefined {
  return labels.get(path)?.trim() || labels.get(fallbackPath ?? '')?.trim() || defaultLabel?.trim() || undefined
}
