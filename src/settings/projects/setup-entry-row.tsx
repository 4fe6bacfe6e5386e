/*
 * Lays out one setup entry: the caller's content, its badges and a menu to move or remove it. The
 * row changes nothing itself. Both actions go back to the caller through callbacks, a removal
 * usually after a question, and `scope` decides which texts, icons and menu items appear.
 */
import type { ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { SetupWrite } from '../../sessions/projects/project-setup'
import { StatusBadge } from '../../ui/badges'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { IconButton } from '../../ui/icon-button'
import { Icon } from '../../ui/icons/icon'
import { DropdownMenu, DropdownMenuContent, DropdownMenuItem, DropdownMenuTrigger } from '../../ui/popups/dropdown-menu'

type SetupEntryRowProps = {
  scope: SetupWrite['scope']
  /** What the question before a removal names. */
  summary: string
  /** Why it has no effect. */
  note?: string | false
  menuLabel: string
  /**
   * Placed above the items for moving and removing.
   */
  menuItems?: ReactNode
  /** False: the shared file can't be written. */
  canShare: boolean
  /**
   * What this and `onRemove` return is neither awaited nor caught here, so a callback that can
   * fail has to deal with that itself.
   */
  onMove: () => unknown
  onRemove: () => unknown
  /** Asked before one of the user's own is removed. */
  ownQuestion?: string
  children: ReactNode
}

/** One command or action, with where it belongs and what can be done with it. */
export function SetupEntryRow(props: SetupEntryRowProps) {
  const { scope, summary, note, menuLabel, menuItems, canShare, onMove, onRemove, ownQuestion, children } = props
  const { t } = useI18n()
  const isShared = scope === 'shared'
  const remove = async () => {
    // A shared entry has a fixed question, since its removal affects everyone. A personal one has
    // only what the caller passes.
    const title = isShared ? t('settings.projects.shared.removeQuestion') : ownQuestion
    const action = t(isShared ? 'settings.projects.shared.actions.removeForEveryone' : 'settings.projects.shared.actions.remove')
    // Without a title there is nothing to ask and the entry goes at once: a personal entry without
    // `ownQuestion` is removed on the click, while a shared one waits for the answer. A declined
    // question leaves everything as it is.
    if (!title || (await confirmQuestion.ask({ title, message: summary, action, destructive: true }))) onRemove()
  }
  return (
    <div className="flex flex-wrap items-center justify-end gap-x-2 py-2 ps-1.5 pe-2">
      {children}
      <span className="flex items-center gap-2">
        {note && <StatusBadge>{note}</StatusBadge>}
        {isShared && <StatusBadge tone="info">{t('settings.projects.scope.team')}</StatusBadge>}
        <DropdownMenu>
          <DropdownMenuTrigger asChild>
            <IconButton icon="more-2" label={menuLabel} hasTooltip={false} />
          </DropdownMenuTrigger>
          <DropdownMenuContent align="end">
            {menuItems}
            {canShare && (
              <DropdownMenuItem onSelect={onMove}>
                <Icon name={isShared ? 'user' : 'team'} />
                {t(isShared ? 'settings.projects.shared.actions.makePersonal' : 'settings.projects.shared.actions.share')}
              </DropdownMenuItem>
            )}
            {(canShare || !isShared) && (
              <DropdownMenuItem variant="destructive" onSelect={() => void remove()}>
                <Icon name="delete-bin" />
                {t(isShared ? 'settings.projects.shared.actions.removeForEveryone' : 'settings.projects.shared.actions.remove')}
              </DropdownMenuItem>
            )}
          </DropdownMenuContent>
        </DropdownMenu>
      </span>
    </div>
  )
}
