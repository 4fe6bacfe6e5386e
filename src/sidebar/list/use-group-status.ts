import { useCallback, useMemo, useSyncExternalStore } from 'react'
import { getDesktopBridge, isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { useGlobalSessions } from '../../sessions/global-sessions'
import { useSyncContext } from '../../sync/sync-context'
import { resolveGroupStatus } from '../model/group-status'
import {
  activityContainerKey, groupKeyOf, type ProjectSection, type SidebarGroupKey, type SidebarGroupStatus,
} from '../model/sidebar-group'

type StatusEntry = [SidebarGroupKey, SidebarGroupStatus]

/** How the loading of each group stands. The same map for as long as none of that changes. */
export function useSidebarGroupStatus(sections: readonly ProjectSection[]): ReadonlyMap<SidebarGroupKey, SidebarGroupStatus> {
  const { childStores } = useSyncContext()
  const hasLoaded = useGlobalSessions((state) => state.hasLoaded)
  const status = useGlobalSessions((state) => state.status)
  // Texts, because the groups are other objects after every change of a session.
  const groups = JSON.stringify(sections.flatMap((section) => {
    return section.groups.map((group) => [groupKeyOf(section.project.id, group), group.directory])
  }))
  const watch = useMemo(() => {
    const entries = [...(JSON.parse(groups) as [SidebarGroupKey, string | null][]), [activityContainerKey('chats'), null] as const]
    const sources = { childStores, hasLoaded, status, canGrantAccess: getDesktopBridge() !== null && isDesktopLocalRuntime() }
    return () => JSON.stringify(entries.map(([key, directory]): StatusEntry => [key, resolveGroupStatus(directory, sources)]))
  }, [groups, childStores, hasLoaded, status])
  const snapshot = useSyncExternalStore(useCallback((wake) => childStores.subscribeBootstrap(wake), [childStores]), watch)
  return useMemo(() => new Map(JSON.parse(snapshot) as StatusEntry[]), [snapshot])
}
