/*
 * Draws one folder row of the sidebar list and turns clicks and keys on it into folding, renaming
 * or removal. What it shows comes from the row it is given; whether its name is being edited lives
 * in the sidebar view store, and folding and new names go to the session folders store. Buttons
 * and keys share the same three handlers, so a rule put into a handler holds for both. Removal
 * goes through a request to a dialog module, which also gets the means to find the focus again.
 */
import { memo, useRef, type KeyboardEvent } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { useSessionFoldersStore } from '../../sessions/folders/session-folders-store'
import { useUIStore } from '../../shell/ui-store'
import { Icon } from '../../ui/icons/icon'
import { isSecondHalf } from '../../ui/double-click'
import { IconButton } from '../../ui/icon-button'
import { isImeComposing } from '../../ui/ime-composing'
import { requestBulkRemoval, requestFolderDeletion } from '../dialogs/ask-first'
import { CollapsedActivityIcon } from '../list/headers/collapsed-activity-icon'
import { HeaderLead, HeaderRow } from '../list/headers/header-parts'
import { rowIndent, type FolderRow } from '../model/sidebar-row'
import { clearFolderRename, startFolderRename, useSidebarViewStore } from '../../shell/sidebar-view-store'
import { useCollapsedActivityState } from '../use-collapsed-activity-state'
import { RenameField } from './rename-field'
import { useRowFocus } from '../../ui/row-focus'
import './rows.css'

type FolderHeaderProps = { row: FolderRow; onNewSession?(row: FolderRow): void }

/** The row of a folder. Sessions can be dropped on it. */
export const SidebarFolderHeader = memo(function SidebarFolderHeader({ row, onNewSession }: FolderHeaderProps) {
  const { t } = useI18n()
  const { folder, scopeKey, archived, collapsed } = row
  const rowRef = useRef<HTMLDivElement>(null)
  // The rest of what the hook returns is spread onto the header row; findFocus is kept apart for
  // the dialogs and the rename field, as it is no attribute of an element.
  const { findFocus, ...focus } = useRowFocus(rowRef)
  // Both parts must match: the same folder id under another scope key doesn't open the field here.
  const isRenaming = useSidebarViewStore(({ folderRename }) => folderRename?.folderId === folder.id && folderRename.scopeKey === scopeKey)
  const includeUnreadSubtasks = useUIStore((state) => state.notifyOnSubtasks)
  // Summed up for a collapsed folder, whose session rows can't show their own activity. An open or
  // archived folder turns this off.
  const activity = useCollapsedActivityState({ nodes: row.activityNodes, includeUnreadSubtasks, enabled: collapsed && !archived })

  // An empty folder has nothing to unfold, and a forced one must stay open. In both cases toggle
  // does nothing, and the row passes no expanded state on, so that it doesn't announce a fold it
  // can't perform.
  const canExpand = !row.empty && !row.forceExpanded
  const toggle = () => canExpand && useSessionFoldersStore.getState().toggleFolderCollapse(folder.id)
  // The pencil button is left out for archived folders, but F2 still gets here, so the check has
  // to be in the handler.
  const rename = () => !archived && startFolderRename(scopeKey, folder)
  const remove = () => {
    // An archived folder is removed by deleting its sessions, taken from row.deleteSessions and
    // not from the nodes that the row counts. Any other folder is deleted as a folder, with its
    // scope.
    if (archived)
      return requestBulkRemoval(
        'delete',
        row.deleteSessions.map(({ id }) => id),
        findFocus,
      )
    requestFolderDeletion({ scopeKey, folderId: folder.id, folderName: folder.name, sessionCount: row.nodes.length }, findFocus)
  }
  const handleKey = (event: KeyboardEvent) => {
    // A key outside this table yields undefined, and the event goes on untouched. Delete leads to
    // the same questions as the bin button.
    const action = { Enter: toggle, ' ': toggle, F2: rename, Delete: remove }[event.key]
    // A held key would fold and unfold over and over, combinations with Ctrl, Meta or Alt belong
    // to other shortcuts, and an Enter that confirms IME input is no command.
    if (!action || event.repeat || event.ctrlKey || event.metaKey || event.altKey || isImeComposing(event)) return
    // Without this, Space would also scroll the list.
    event.preventDefault()
    action()
  }

  const named = { folderName: folder.name }
  const actions = (
    <>
      {!archived && onNewSession && (
        <IconButton
          icon="add"
          label={t('sessions.sidebar.folderItem.newSessionAria', named)}
          className="mv-row-action"
          onClick={() => onNewSession(row)}
        />
      )}
      {!archived && (
        <IconButton icon="pencil" label={t('sessions.sidebar.folderItem.renameAria', named)} className="mv-row-action" onClick={rename} />
      )}
      <IconButton
        icon="delete-bin"
        label={t(`sessions.sidebar.folderItem.${archived ? 'deleteArchivedInFolderAria' : 'deleteFolderAria'}`, named)}
        className="mv-row-action"
        onClick={remove}
      />
    </>
  )
  // A click anywhere on the header folds it, but the second half of a double click is dropped, or
  // the folder would spring back at once. While renaming, the actions are gone and the name is
  // hidden, not unmounted, so its element is still there when the field closes.
  return (
    <HeaderRow
      ref={rowRef}
      data-folder-row={folder.id}
      actions={!isRenaming && actions}
      className="text-muted-foreground active:bg-active"
      style={{ paddingInlineStart: 8 + rowIndent(row.depth) }}
      onClick={(event) => !isSecondHalf(event) && toggle()}
      {...focus}
    >
      <HeaderLead collapsed={canExpand ? collapsed : undefined}>
        <Icon name={collapsed || row.empty ? 'folder' : 'folder-open'} className="size-3.5" />
      </HeaderLead>
      {isRenaming && (
        <RenameField
          name={folder.name}
          label={t('sessions.sidebar.folderItem.namePlaceholder')}
          onRename={(name) => useSessionFoldersStore.getState().renameFolder(scopeKey, folder.id, name)}
          onClose={clearFolderRename}
          findFocus={findFocus}
        />
      )}
      <div
        hidden={isRenaming}
        role="button"
        tabIndex={0}
        data-row-main
        aria-label={canExpand ? t(`sessions.sidebar.folderItem.${collapsed ? 'expandAria' : 'collapseAria'}`, named) : row.displayName}
        aria-expanded={canExpand ? !collapsed : undefined}
        title={row.displayName}
        className="mv-row-line flex min-w-0 grow items-center gap-2 self-stretch outline-none"
        onKeyDown={handleKey}
      >
        <bdi className="truncate font-medium">{row.displayName}</bdi>
        {activity && <CollapsedActivityIcon state={activity} />}
        <span className="mv-row-marks ms-auto text-micro text-faint-foreground tabular-nums">{row.nodes.length}</span>
      </div>
    </HeaderRow>
  )
})
