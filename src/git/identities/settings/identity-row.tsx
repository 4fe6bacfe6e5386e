/*
 * Draws the rows of the identity list: one for a stored identity, with its actions, and one for
 * Git's global settings, which is only shown. Neither row holds state or changes anything itself.
 * Clicks go to the callbacks of the owner, who passes the new `isDefault` and `problem` back in.
 */
import type { GitAuthorName, GitIdentity } from '../../../contract/git-identities'
import { useI18n } from '../../../i18n/i18n-provider'
import { StatusBadge } from '../../../ui/badges'
import { IconButton } from '../../../ui/icon-button'
import { Icon } from '../../../ui/icons/icon'
import { ContextMenu, ContextMenuContent, ContextMenuTrigger } from '../../../ui/popups/context-menu'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../../ui/popups/dropdown-menu'
import { IdentityIcon } from '../identity-icon'
import { globalIdentityLook } from '../identity-looks'
import { describeAuthor } from '../identity-menu'

type IdentityRowProps = {
  identity: GitIdentity
  /**
   * Text ready for display, which takes the place of the author line. Null shows the author.
   */
  problem: string | null
  isDefault: boolean
  onEdit: () => void
  /**
   * Serves both directions. `isDefault` only picks the wording of the menu entry, so the owner has
   * to work out whether to set or unset.
   */
  onToggleDefault: () => void
  onDelete: () => void
}

export function IdentityRow({ identity, problem, isDefault, onEdit, onToggleDefault, onDelete }: IdentityRowProps) {
  const { t } = useI18n()
  const { name, transport } = identity
  // Shared by the dropdown and the context menu, so both offer the same actions in the same order.
  const entries = (
    <>
      <DropdownMenuItem onClick={onEdit}>
        <Icon name="edit" />
        {t('settings.gitIdentities.page.actions.edit')}
      </DropdownMenuItem>
      <DropdownMenuItem onClick={onToggleDefault}>
        <Icon name="star" />
        {t(isDefault ? 'settings.gitIdentities.page.actions.unsetDefault' : 'settings.gitIdentities.page.actions.setAsDefault')}
      </DropdownMenuItem>
      <DropdownMenuSeparator />
      <DropdownMenuItem variant="destructive" onClick={onDelete}>
        <Icon name="delete-bin" />
        {t('settings.gitIdentities.page.actions.delete')}
      </DropdownMenuItem>
    </>
  )
  // The button that opens the editor and the one for the menu are siblings, because a button must
  // not contain another. `bdi` keeps a name written from right to left from reordering the text
  // around it. The transport appears only where the container is wide enough.
  const row = (
    <div className="flex items-center gap-1 pe-2 hover:bg-hover">
      <button type="button" className="flex min-w-0 flex-1 items-center gap-3 px-3.5 py-2.5 text-start -outline-offset-2" onClick={onEdit}>
        <IdentityIcon look={identity} />
        <span className="flex min-w-0 flex-1 flex-col">
          <span className="flex min-w-0 items-center gap-2">
            <bdi className="truncate text-ui font-medium">{name}</bdi>
            {isDefault && <StatusBadge>{t('settings.gitIdentities.page.badge.default')}</StatusBadge>}
          </span>
          {problem ? (
            <span className="text-meta text-warning">{problem}</span>
          ) : (
            <bdi className="truncate text-meta text-muted-foreground">{describeAuthor(identity)}</bdi>
          )}
        </span>
        <span className="hidden shrink-0 text-meta text-muted-foreground @xl:inline">
          {t(`settings.gitIdentities.editor.auth.${transport}`)}
        </span>
      </button>
      <DropdownMenu>
        <DropdownMenuTrigger asChild>
          <IconButton icon="more-2" label={t('settings.gitIdentities.page.more', { name })} />
        </DropdownMenuTrigger>
        <DropdownMenuContent align="end">{entries}</DropdownMenuContent>
      </DropdownMenu>
    </div>
  )
  // The whole row is the trigger, so a right click on any part of it opens the menu.
  return (
    <ContextMenu>
      <ContextMenuTrigger render={row} />
      <ContextMenuContent>{entries}</ContextMenuContent>
    </ContextMenu>
  )
}

/** Git's own settings on the server's machine. They are changed there. */
export function GlobalIdentityRow({ author, isDefault }: { author: GitAuthorName | null; isDefault: boolean }) {
  const { t } = useI18n()
  // No button and no menu, unlike IdentityRow. A null author gets a text of its own instead of an
  // empty line.
  return (
    <div className="flex items-center gap-3 px-3.5 py-2.5">
      <IdentityIcon look={globalIdentityLook} />
      <div className="flex min-w-0 flex-1 flex-col">
        <span className="flex min-w-0 items-center gap-2">
          <span className="truncate text-ui font-medium">{t('settings.gitIdentities.page.global')}</span>
          {isDefault && <StatusBadge>{t('settings.gitIdentities.page.badge.default')}</StatusBadge>}
        </span>
        <bdi className="text-meta wrap-anywhere text-muted-foreground">
          {author ? describeAuthor(author) : t('settings.gitIdentities.page.globalEmpty')}
        </bdi>
      </div>
      <span className="hidden shrink-0 text-meta text-muted-foreground @xl:inline">{t('settings.gitIdentities.page.globalInfo')}</span>
    </div>
  )
}
