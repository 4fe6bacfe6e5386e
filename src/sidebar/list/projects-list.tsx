import { useCallback, useLayoutEffect, useState } from 'react'
import { countStreamMetric } from '../../lib/stream-metrics'
import { useConfirmDialog } from '../../ui/confirm-dialog'
import { ScrollableOverlay } from '../../ui/scroll-area'
import type { SidebarRow, SidebarRowModel } from '../model/sidebar-row'
import { SidebarFolderHeader } from '../rows/folder-header'
import { SidebarTreeItem } from '../rows/tree-item'
import { useNormalizedSearchQuery, useSidebarViewStore } from '../sidebar-view-store'
import { ActivitySectionHeader } from './activity-header'
import { EmptyState } from './empty-states'
import { SidebarGroupSection } from './group-header'
import { ListDragContext } from './list-drag'
import { ProjectSectionHeader } from './project-header'
import { revealRow } from './reveal-row'
import { openDraftInFolder } from './sidebar-actions'
import { GroupStatusRow, ShowControl } from './small-rows'
import { VirtualSidebarList } from './virtual-list'

/** The part of the sidebar that scrolls. */
export function SidebarProjectsList({ model }: { model: SidebarRowModel }) {
  countStreamMetric('ui.sidebar_projects_list.render')
  const [scrollElement, setScrollElement] = useState<HTMLElement | null>(null)
  const [draggedKey, setDraggedKey] = useState<string | null>(null)
  const editingRowKey = useSidebarViewStore((state) => state.editingRowKey)
  const menuKey = useSidebarViewStore((state) => state.openSidebarMenuKey)
  const menuRowKey = menuKey?.startsWith('project:') ? `${menuKey}:header` : menuKey?.replace('session-menu:', '')
  const renamedFolderId = useSidebarViewStore((state) => state.folderRename?.folderId)
  const renamedFolderKey = model.folderDropTargets.find(({ folderId }) => folderId === renamedFolderId)?.rowKey
  const { confirm, dialog } = useConfirmDialog()

  const query = useNormalizedSearchQuery()
  useLayoutEffect(() => {
    if (query) scrollElement?.scrollTo({ top: 0 })
  }, [query, scrollElement])
  // A new folder asks for its name at the top of its group, which may be far from the session it was made for.
  useLayoutEffect(() => {
    if (scrollElement && renamedFolderKey) revealRow(scrollElement, renamedFolderKey)
  }, [renamedFolderKey, scrollElement])

  const renderRow = useCallback((row: SidebarRow) => {
    switch (row.kind) {
      case 'activity-header':
        return <ActivitySectionHeader row={row} />
      case 'project-header':
        return <ProjectSectionHeader row={row} confirm={confirm} />
      case 'group-header':
        return <SidebarGroupSection row={row} />
      case 'folder-header':
        return <SidebarFolderHeader row={row} onNewSession={openDraftInFolder} />
      case 'session':
        return <SidebarTreeItem row={row} />
      case 'show-control':
        return <ShowControl row={row} />
      case 'status':
        return <GroupStatusRow row={row} />
      case 'empty':
        return <EmptyState row={row} />
    }
  }, [confirm])

  return (
    <ListDragContext model={model} onDraggedKeyChange={setDraggedKey}>
      <ScrollableOverlay
        ref={setScrollElement}
        outerClassName="min-h-0 grow"
        className="[overflow-anchor:none]"
        disableHorizontal
        useScrollShadow
        scrollShadowSize={40}
        hideTopScrollShadow
      >
        <VirtualSidebarList
          model={model}
          scrollElement={scrollElement}
          pinnedRowKeys={[editingRowKey, menuRowKey, renamedFolderKey]}
          draggedKey={draggedKey}
          renderRow={renderRow}
        />
      </ScrollableOverlay>
      {dialog}
    </ListDragContext>
  )
}
