/*
 * Puts the buttons at the end of a session row: tracking, archive or delete, open in editor, and
 * the menu. Which of them show depends on the row, the sidebar options and the runtime. The menu's
 * place is handed in by the parent, and changes are written to the sidebar view store under the
 * row's key, so this component keeps no open state of its own. The menu's contents come from a
 * module that loads late.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { getRuntimeApis } from '../../../runtime/apis'
import type { SessionRecord } from '../../../runtime/opencode/records'
import { isSessionInWork } from '../../../sessions/metadata/session-work'
import { loadSessionMenu } from '../../../shell/session-menu'
import { mergeClassNames } from '../../../ui/class-names'
import { findFirstHalf } from '../../../ui/double-click'
import { IconButton } from '../../../ui/icon-button'
import { lateModule, useLateModule } from '../../../ui/late-module'
import { useShiftHeld } from '../../../ui/shift-held'
import { requestSessionRemoval } from '../../dialogs/ask-first'
import type { SessionRow } from '../../model/sidebar-row'
import { useSidebarOptions } from '../../sidebar-options'
import { setMenuPlace, type MenuPlace } from '../../../shell/sidebar-view-store'
import { directoryOfRow, useWorkTracking } from '../row-facts'
import type { FindFocus } from '../../../ui/row-focus'
import { titleOf, toggleWorkState } from '../session-actions'
import { ActionMenu, ownEvents } from '../../../kit/rows/action-menu'

type RowActionsProps = { row: SessionRow; menuPlace: MenuPlace | null; onRename(): void; findFocus: FindFocus }

/**
 * Created once at module level, so that all rows share one load of the menu items instead of
 * starting their own.
 */
const lateItems = lateModule(() => loadSessionMenu(import('./row-menu-items')))

/** The buttons at the end of a row. */
export function RowActions({ row, menuPlace, onRename, findFocus }: RowActionsProps) {
  const { t } = useI18n()
  const { mobileVariant, alwaysShowActions } = useSidebarOptions()
  const { session } = row.node
  // The hook stands on the left of && on purpose: the other way round it would be skipped when
  // alwaysShowActions is set, and the order of hooks could change between renders.
  const canTrack = useWorkTracking(row) && !alwaysShowActions
  const isTracked = isSessionInWork(session)
  // Missing where the runtime has no VS Code API; the button for opening in the editor then
  // doesn't show.
  const editor = getRuntimeApis()?.vscode
  // Until the module has arrived this is empty, and the menu is drawn without items.
  const items = useLateModule(lateItems, true)
  return (
    <div className="mv-row-actions" {...ownEvents}>
      {canTrack && (
        <IconButton
          icon={isTracked ? 'check' : 'eye'}
          label={t(`sessions.sidebar.session.work.${isTracked ? 'markDone' : 'track'}`)}
          className={mergeClassNames('mv-row-action', isTracked && 'text-success')}
          onClick={() => void toggleWorkState(session, directoryOfRow(row))}
        />
      )}
      {/* The menu has it, too. Where the buttons always show, the title needs the room. */}
      {!row.archived && !mobileVariant && !alwaysShowActions && <ArchiveOrDeleteButton session={session} findFocus={findFocus} />}
      {editor && (
        <IconButton
          icon="external-link"
          label={t('sessions.sidebar.session.actions.openInEditor')}
          className="mv-row-action"
          onClick={() => void editor.executeCommand('morvalen.openSessionInEditor', session.id, titleOf(session))}
        />
      )}
      <ActionMenu
        label={t('sessions.sidebar.session.menu.label')}
        place={menuPlace}
        onPlaceChange={(place) => setMenuPlace(row.key, place)}
        findFocus={findFocus}
        // Beside its button it has the whole height of a phone.
        side={mobileVariant ? 'inline-start' : 'bottom'}
        className="mv-row-action"
      >
        {items && <items.RowMenuItems row={row} findFocus={findFocus} onRename={onRename} />}
      </ActionMenu>
    </div>
  )
}

/** With Shift it deletes. */
function ArchiveOrDeleteButton({ session, findFocus }: { session: SessionRecord; findFocus: FindFocus }) {
  const { t } = useI18n()
  // Serves the look alone: icon, label and colour switch while Shift is down, before any click.
  const deletes = useShiftHeld()
  return (
    <IconButton
      icon={deletes ? 'delete-bin' : 'archive'}
      label={t(`sessions.sidebar.bulkActions.${deletes ? 'delete' : 'archive'}`)}
      className={mergeClassNames('mv-row-action', deletes && 'text-error hover:text-error')}
      onClick={(event) => {
        // The second half of a double click meets the row that has moved up.
        if (findFirstHalf(event)) return
        // Asks the click itself about Shift, not the value from the last render, so the request
        // fits the key as it was at the moment of clicking. Both ways end in a removal request
        // that carries findFocus.
        requestSessionRemoval(event.shiftKey ? 'delete' : 'archive', session, { findFocus })
      }}
    />
  )
}
