/*
 * Shows the bar for a selection of sessions and handles its keys. The selection store gives the
 * ids and their project, and from these the bar decides whether to offer archiving or restoring.
 * Buttons and keys share one removal function, which hands the ids to a request made elsewhere.
 * The order of the rows comes through a context ref and is read only when a menu mounts or a key
 * is pressed, so a changed order doesn't draw the bar again.
 */
import { useContext, useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { useGlobalSessions } from '../../../sessions/lists/global-sessions'
import { useSidebarSelectionStore } from '../../../sessions/lists/sidebar-selection-store'
import { matchesShortcut } from '../../../shell/shortcuts/matching'
import { isShortcutGuardActive } from '../../../shell/shortcuts/shortcut-guard'
import { IconButton } from '../../../ui/icon-button'
import { isImeComposing } from '../../../ui/ime-composing'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../../ui/popups/dropdown-menu'
import { isTextEntryTarget } from '../../../ui/text-entry'
import { requestBulkRemoval } from '../../dialogs/ask-first'
import { getFolderScopesForProject } from '../../folder-scopes'
import { useSidebarViewStore } from '../../../shell/sidebar-view-store'
import { withoutSubSessions } from '../descendants'
import { FolderMenuItems } from '../menus/folder-menu-items'
import { findFirstRow, recoverFocus, rememberFocus } from '../../../ui/row-focus'
import { restoreSelection } from './bulk-operations'
import { SelectionSourceContext } from './selection-entries'
import { pickAllRows } from './selection-rules'

/** Stands above the list while sessions are being selected. */
export function SidebarBulkActionsBar() {
  const { t } = useI18n()
  const { selectedIds, scopeKey, disable } = useSidebarSelectionStore()
  const ids = [...selectedIds]
  const isEmpty = ids.length === 0
  // `every` is true of an empty list, hence the check for `isEmpty`. One active session, or one
  // whose record isn't loaded, makes the whole selection count as not archived.
  const isArchived = useGlobalSessions(({ entityById }) => !isEmpty && ids.every((id) => entityById.get(id)?.time.archived !== undefined))
  const barRef = useRef<HTMLDivElement>(null)

  // The buttons of the bar are disabled when the last session leaves the selection, and go with the mode.
  useLayoutEffect(() => {
    // Held in a constant for the cleanup, since React may have cleared the ref by then.
    const bar = barRef.current
    const { activeElement } = document
    // The close button is never disabled, so focus resting there stays.
    if (isEmpty && bar?.contains(activeElement) && activeElement?.matches(':disabled')) findFirstRow()?.focus({ preventScroll: true })
    return () => {
      if (bar?.contains(document.activeElement)) recoverFocus(findFirstRow)
    }
  }, [isEmpty])

  const remove = (mode: 'archive' | 'delete') => requestBulkRemoval(mode, ids, rememberFocus())
  // The removal key archives, and deletes only when all that is selected is archived already.
  useSelectionKeys(() => remove(isArchived ? 'delete' : 'archive'))

  // The close button doesn't take these props, so the mode can be left with nothing selected.
  const button = { tooltipSide: 'bottom', disabled: isEmpty } as const
  return (
    <div
      ref={barRef}
      role="group"
      aria-label={t('sessions.sidebar.bulkActions.label')}
      className="mx-2 mb-1 flex min-h-9 shrink-0 items-center rounded-lg border bg-elevated ps-2.5 pe-1 pointer-coarse:*:[button]:size-10"
    >
      <span role="status" className="grow truncate font-medium tabular-nums">
        {t('sessions.sidebar.bulkActions.selectedCount', { count: withoutSubSessions(ids).length })}
      </span>
      {!isEmpty && scopeKey && !isArchived && <FolderMenu sessionIds={ids} ownerKey={scopeKey} />}
      {isArchived ? (
        <IconButton
          {...button}
          icon="inbox-unarchive"
          label={t('sessions.sidebar.bulkActions.restore')}
          onClick={() => void restoreSelection(ids)}
        />
      ) : (
        <IconButton {...button} icon="archive" label={t('sessions.sidebar.bulkActions.archive')} onClick={() => remove('archive')} />
      )}
      <IconButton
        {...button}
        icon="delete-bin"
        label={t('sessions.sidebar.bulkActions.delete')}
        className="text-error hover:text-error"
        onClick={() => remove('delete')}
      />
      <IconButton tooltipSide="bottom" icon="close" label={t('sessions.sidebar.header.actions.exitSelection')} onClick={disable} />
    </div>
  )
}

function FolderMenu({ sessionIds, ownerKey }: { sessionIds: readonly string[]; ownerKey: string }) {
  const { t } = useI18n()
  // `finalFocus` answers false while a folder is being renamed, so that the closing menu doesn't
  // take the focus back.
  return (
    <DropdownMenu>
      <DropdownMenuTrigger asChild>
        <IconButton icon="folder" label={t('sessions.sidebar.bulkActions.moveToFolder')} tooltipSide="bottom" />
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end" className="min-w-45" finalFocus={() => useSidebarViewStore.getState().folderRename === null}>
        {/* Sub-sessions show below their parent, wherever that is. */}
        <FolderItems sessionIds={withoutSubSessions(sessionIds)} ownerKey={ownerKey} />
      </DropdownMenuContent>
    </DropdownMenu>
  )
}

function FolderItems({ sessionIds, ownerKey }: { sessionIds: readonly string[]; ownerKey: string }) {
  const { t } = useI18n()
  const source = useContext(SelectionSourceContext)
  // Gathered once, when the items mount, so the choice holds still while the list changes behind
  // the menu. Sessions without a row or a group directory add nothing. Two sessions in one group
  // and a third in another give a set of two.
  const [scopes] = useState(() => {
    return new Set(source.current.entries.flatMap(({ id, groupDirectory }) => (sessionIds.includes(id) && groupDirectory) || []))
  })
  // This is a group's directory, unlike `ownerKey`, which is the selection's own scope key. It is
  // undefined for an empty set, and then the disabled entry shows just as it does for several
  // groups.
  const [scopeKey] = scopes
  if (!scopeKey || scopes.size > 1) return <DropdownMenuItem disabled>{t('sessions.sidebar.folders.severalGroups')}</DropdownMenuItem>
  return <FolderMenuItems {...{ sessionIds, scopeKey }} scopeKeys={getFolderScopesForProject(ownerKey).map((scope) => scope.scopeKey)} />
}

function useSelectionKeys(removeSelection: () => void): void {
  const source = useContext(SelectionSourceContext)
  // An effect event sees the newest `removeSelection`, though the listener below is added only
  // once.
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.defaultPrevented || isTextEntryTarget(event.target) || isImeComposing(event) || isShortcutGuardActive()) return
    // Plain Delete counts only with the focus on a row's main part; mod+backspace works anywhere
    // outside text fields.
    const isOnRow = event.target instanceof Element && event.target.matches('[data-session-row-main]')
    if (event.key === 'Escape') useSidebarSelectionStore.getState().disable()
    else if (matchesShortcut(event, 'mod+backspace') || (event.key === 'Delete' && isOnRow)) removeSelection()
    else if (!(matchesShortcut(event, 'mod+a') && pickAllRows(source.current))) return
    // Reached only when the key did something. If mod+a found no rows, `pickAllRows` answered
    // false and the browser keeps the key.
    event.preventDefault()
    // Escape would also count towards stopping a run.
    event.stopPropagation()
  })
  useEffect(() => {
    const listener = (event: KeyboardEvent) => press(event)
    // Capturing on the window comes before the handlers further down the page, which is what lets
    // `stopPropagation` keep the key from them. Removal needs the same `true`, or the listener
    // would stay.
    window.addEventListener('keydown', listener, true)
    return () => window.removeEventListener('keydown', listener, true)
  }, [])
}
