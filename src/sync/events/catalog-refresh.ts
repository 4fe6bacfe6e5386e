/*
 * Gathers notices of changed catalogues for a short while, then reads the affected data again, one
 * pass for each kind. The module-level `pending` holds the folders by kind, the timer, and the
 * runtime and client they were gathered for. The refresh asks again after each wait whether those
 * still stand before it writes to a store, so a late answer cannot land in the wrong one.
 */
import { opencodeClient } from '../../runtime/opencode/client'
import type { CatalogKind } from '../../runtime/opencode/events'
import { captureRuntime } from '../../runtime/runtime-guard'
import type { ChildStoreRegistry } from '../directories/child-store-registry'
import { selectProjects } from '../directories/global-bootstrap'
import { GlobalSyncState } from '../global-sync-state'
import { neighbour } from '../neighbours'

/** A changed configuration file changes several catalogues of several folders at once. */
const collectingTime = 300

type Scope = { isCurrent(): boolean }
type Pending = { scope: Scope; directories: Map<CatalogKind, Set<string>>; timer?: ReturnType<typeof setTimeout> }

let pending: Pending | null = null

/** A catalogue changed at the server. Without a folder the one on screen is meant. */
export function scheduleCatalogRefresh(kind: CatalogKind, registry: ChildStoreRegistry, directory: string | null): void {
  // Folders gathered for a former runtime or client must not be asked of the new one, so they are
  // dropped along with their timer.
  if (!pending?.scope.isCurrent()) {
    clearTimeout(pending?.timer)
    pending = { scope: captureScope(), directories: new Map() }
  }
  const { directories } = pending
  const ofKind = directories.get(kind) ?? new Set()
  directories.set(kind, ofKind)
  const folder = directory ?? opencodeClient.getDirectory()
  if (folder) ofKind.add(folder)
  // Each call starts the time anew: `config` for /a at 0 ms and for /b at 200 ms become one
  // refresh of both at 500 ms.
  clearTimeout(pending.timer)
  pending.timer = setTimeout(() => {
    const due = pending
    // Emptied before the work begins, so a change told during the refresh opens a batch of its
    // own.
    pending = null
    if (!due?.scope.isCurrent()) return
    for (const [changed, folders] of due.directories) void refreshCatalogKind(changed, registry, [...folders], due.scope)
  }, collectingTime)
}

function captureScope(): Scope {
  const runtime = captureRuntime()
  const client = opencodeClient.getSdkClient()
  return { isCurrent: () => runtime.isCurrent() && client === opencodeClient.getSdkClient() }
}

async function refreshCatalogKind(kind: CatalogKind, registry: ChildStoreRegistry, directories: string[], scope: Scope): Promise<void> {
  if (kind === 'config') opencodeClient.clearConfigCache()
  // Each room tells of its own failures.
  await neighbour('refreshCatalogForScope')?.(kind, directories).catch(() => {})
  if (!scope.isCurrent()) return
  if (kind === 'project') {
    const projects = await opencodeClient.listProjects().catch(() => null)
    if (projects && scope.isCurrent()) GlobalSyncState.setState({ projects: selectProjects(projects) })
  }
  if (kind !== 'config') return
  await Promise.all(
    directories.map(async (directory) => {
      const config = await opencodeClient.getConfig(directory).catch(() => null)
      // A folder whose read failed keeps the config it has, and the others go on.
      if (!config || !scope.isCurrent()) return
      registry.update(directory, () => ({ config }))
      neighbour('publishDirectoryConfig')?.(directory, config)
    }),
  )
}
