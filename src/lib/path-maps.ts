import { normalizePath } from './paths'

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

/** The label of a path, else that of another one, else the given one. */
export function pickPathLabel(
  path: string,
  fallbackPath: string | null | undefined,
  defaultLabel: string | null | undefined,
  labels: ReadonlyMap<string, string>,
): string | undefined {
  return labels.get(path)?.trim() || labels.get(fallbackPath ?? '')?.trim() || defaultLabel?.trim() || undefined
}
