import { useMemo, useState, useSyncExternalStore } from 'react'
import { hasSameItems } from '../../lib/collections'
import { getDesktopBridge, isDesktopLocalRuntime } from '../../runtime/desktop-bridge'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { useSyncContext, type SyncContext } from '../../sync/sync-context'
import { resolveGroupStatus, type StatusSources } from '../model/group-status'
import {
  activityContainerKey,
  groupKeyOf,
  type ProjectSection,
  type SidebarGroupKey,
  type SidebarGroupStatus,
} from '../model/sidebar-group'

type StatusEntry = [SidebarGroupKey, SidebarGroupStatus]

/** How the loading of each group stands. The same map for as long as none of that changes. */
export function useSidebarGroupStatus(sections: readonly ProjectSection[]): ReadonlyMap<SidebarGroupKey, SidebarGroupStatus> {
  const { childStores } = useSyncContext()
  const hasLoaded = useGlobalSessions((state) => state.hasLoaded)
  const status = useGlobalSessions((state) => state.status)
  const groups = useGroupDirectories(sections)
  const { subscribe, read } = useMemo(() => {
    const sources = { childStores, hasLoaded, status, canGrantAccess: getDesktopBridge() !== null && isDesktopLocalRuntime() }
    return followStatuses(groups, sources)
  }, [groups, childStores, hasLoaded, status])
  const snapshot = useSyncExternalStore(subscribe, read)
  return useMemo(() => new Map(JSON.parse(snapshot) as StatusEntry[]), [snapshot])
}

type GroupDirectory = readonly [SidebarGroupKey, string | null]

/** The same list while the same groups show, though they are other objects after every change of a session. */
function useGroupDirectories(sections: readonly ProjectSection[]): readonly GroupDirectory[] {
  const [shown, setShown] = useState(sections)
  const hasSameGroups = ({ project, groups }: ProjectSection, index: number) => {
    const held = shown[index]!
    return (
      project.id === held.project.id &&
      hasSameItems(
        groups.map(({ id }) => id),
        held.groups.map(({ id }) => id),
      )
    )
  }
  if (sections.length !== shown.length || !sections.every((section, index) => section === shown[index] || hasSameGroups(section, index))) {
    setShown(sections)
  }
  return useMemo(
    () => [
      // A space that stands still has nobody who could answer for its folder.
      ...shown.flatMap(({ project, groups }) =>
        groups.map((group): GroupDirectory => [groupKeyOf(project.id, group), group.space ? null : group.directory]),
      ),
      [activityContainerKey('chats'), null],
    ],
    [shown],
  )
}

/** As a text, which compares by value. It is made again only when a folder's loading has moved on. */
function followStatuses(groups: readonly GroupDirectory[], sources: StatusSources & Pick<SyncContext, 'childStores'>) {
  let text: string | undefined
  return {
    read: () => (text ??= JSON.stringify(groups.map(([key, directory]): StatusEntry => [key, resolveGroupStatus(directory, sources)]))),
    subscribe(wake: () => void) {
      text = undefined
      return sources.childStores.subscribeBootstrap(() => {
        text = undefined
        wake()
      })
    },
  }
}
