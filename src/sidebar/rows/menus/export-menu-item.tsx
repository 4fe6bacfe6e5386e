/*
 * Menu item that asks for the export of one session as Markdown; the request also gets findFocus,
 * and all further steps belong to the dialog code.
 */
import { MenuAction } from '../../../kit/rows/menu-action'
import type { SessionMenuItemProps } from '../../../shell/session-menu'
import { requestSessionExport } from '../../dialogs/session-questions'

export function ExportMenuItem({ session, findFocus }: SessionMenuItemProps) {
  return (
    <MenuAction
      icon="download"
      label="sessions.sidebar.session.menu.exportMarkdown"
      hint="sessions.sidebar.session.menuHint.exportMarkdown"
      onSelect={() => requestSessionExport(session, findFocus)}
    />
  )
}
