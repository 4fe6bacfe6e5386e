/*
 * Offers two ways into a small chat window, a shortcut for a new chat and a menu item for an
 * existing session. Both send a command to the desktop shell and show a toast if it fails. Outside
 * the desktop shell the shortcut has no action and the item isn't drawn.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { miniChatWindowArgs } from '../../runtime/desktop-windows'
import { isDesktopShell } from '../../runtime/platform'
import { resolveSessionDirectory } from '../../sync/session-records'
import type { SessionMenuItemProps } from '../../shell/session-menu'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenuItem } from '../../ui/popups/dropdown-menu'
import { toast } from '../../ui/toast'

/** Opens a small window for a new chat. */
export function MiniChatShortcut() {
  const { t } = useI18n()
  const open = () => {
    // The window arguments are read at the press, not while rendering, and are spread last, so
    // they win over a key of the same name.
    const draft = { directory: '', projectId: null, ...miniChatWindowArgs() }
    invokeDesktopCommand('desktop_open_draft_mini_chat_window', draft).catch((error: unknown) =>
      toast.failure(t('miniChat.openFailed'), error),
    )
  }
  // The hook has to run on every render, so outside the desktop shell it is given no actions
  // instead of being skipped.
  useShortcutActions(isDesktopShell() ? { new_mini_chat: open } : {})
  return null
}

export function MiniChatMenuItem({ session }: SessionMenuItemProps) {
  const { t } = useI18n()
  const open = () => {
    // A session whose directory can't be resolved is still opened, by its id and with an empty
    // directory.
    const asked = { sessionId: session.id, directory: resolveSessionDirectory(session) ?? '', ...miniChatWindowArgs() }
    invokeDesktopCommand('desktop_open_session_mini_chat_window', asked).catch((error: unknown) =>
      toast.failure(t('miniChat.openFailed'), error),
    )
  }
  return (
    isDesktopShell() && (
      <DropdownMenuItem onSelect={open}>
        <Icon name="chat-4" />
        {t('miniChat.openSession')}
      </DropdownMenuItem>
    )
  )
}
