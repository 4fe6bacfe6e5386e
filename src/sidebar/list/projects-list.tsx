/*
 * Turns the sidebar's row model into a scrolling list: the model goes to the virtual list as it
 * is, together with a function that draws one row by its kind. The component also gathers the keys
 * of rows that must stay mounted while they are off screen, namely those with an edit, an open
 * menu, a folder rename or the revealed session. Two effects keep the view in step with the model,
 * one for the menu and one for the renamed folder.
 */
import { useCallback, useEffect, useLayoutEffect, type ReactNode } from 'react'
import { countStreamMetric } from '../../lib/stream-metrics'
import type { SidebarRow, SidebarRowModel } from '../model/sidebar-row'
import { SidebarFolderHeader } from '../rows/folder-header'
import { SidebarSessionNode } from '../rows/session-node'
import { useSidebarOptions } from '../sidebar-options'
import { setMenuPlace, useSidebarViewStore } from '../../shell/sidebar-view-store'
import { EmptyState } from './empty-states'
import { ActivitySectionHeader } from './headers/activity-header'
import { SidebarGroupSection } from './headers/group-header'
import { ProjectSectionHeader } from './headers/project-header'
import { RunHeader } from './headers/run-header'
import { openDraftInFolder } from './sidebar-actions'
import { GroupStatusRow, ShowControl } from './small-rows'
import { useRevealedSession } from './virtual-list/reveal-sessions'
import { revealRow } from './virtual-list/row-frames'
import { VirtualSidebarList } from './virtual-list/virtual-list'

type ProjectsListProps = { model: SidebarRowModel; scrollElement: HTMLElement | null }

/** Gives each kind of row its view, and keeps those mounted that the user is busy with. */
export function SidebarProjectsList({ model, scrollElement }: ProjectsListProps) {
  countStreamMetric('ui.sidebar_projects_list.render')
  const editingRowKey = useSidebarViewStore((view) => view.editingRowKey)
  const openSidebarMenuKey = useSidebarViewStore((view) => view.openSidebarMenuKey)
  const folderRename = useSidebarViewStore((view) => view.folderRename)
  // With no rename under way the search compares with undefined and finds no target, so this key
  // is undefined and the effect below does nothing.
  const renamedFolderKey = model.folderDropTargets.find(({ folderId }) => folderId === folderRename?.folderId)?.rowKey

  // A menu goes with its row, and does not come back with it.
  const menuRowKey = model.rowIndexByKey.has(openSidebarMenuKey ?? '') ? openSidebarMenuKey : null
  // Only the cleanup does work. When the row leaves the model, menuRowKey turns null and the
  // cleanup of the previous run clears the menu place under the old key; the same happens when the
  // list unmounts.
  useEffect(() => (menuRowKey === null ? undefined : () => setMenuPlace(menuRowKey, null)), [menuRowKey])
  // A new folder asks for its name at the top of its group, which may be far from the session it was made for.
  useLayoutEffect(() => {
    // Runs before the browser paints. scrollElement is null at first, so it is a dependency too: a
    // rename that is already waiting is revealed once the element is there.
    if (scrollElement && renamedFolderKey) revealRow(scrollElement, renamedFolderKey)
  }, [renamedFolderKey, scrollElement])

  const openSessionRowKey = useRevealedSession(model, scrollElement)

  const { RowFrame } = useSidebarOptions()
  // Keeps its identity for as long as RowFrame is the same, so that a render of this component
  // alone does not hand the list a new drawing function.
  const renderRow = useCallback(
    (row: SidebarRow) => {
      const view = drawRow(row)
      return RowFrame ? <RowFrame row={row}>{view}</RowFrame> : view
    },
    [RowFrame],
  )

  return (
    <VirtualSidebarList
      {...{ model, scrollElement, renderRow }}
      pinnedRowKeys={[editingRowKey, menuRowKey, renamedFolderKey, openSessionRowKey]}
    />
  )
}

function drawRow(row: SidebarRow): ReactNode {
  switch (row.kind) {
    case 'activity-header':
      return <ActivitySectionHeader row={row} />
    case 'project-header':
      return <ProjectSectionHeader row={row} />
    case 'group-header':
      return <SidebarGroupSection row={row} />
    case 'folder-header':
      return <SidebarFolderHeader row={row} onNewSession={openDraftInFolder} />
    case 'run-header':
      return <RunHeader row={row} />
    case 'session':
      return <SidebarSessionNode row={row} />
    case 'show-control':
      return <ShowControl row={row} />
    case 'status':
      return <GroupStatusRow row={row} />
    case 'empty':
      return <EmptyState row={row} />
  }
}
