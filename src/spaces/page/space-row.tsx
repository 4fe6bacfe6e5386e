/*
 * Draws a space as a row, with its name, badges, status and buttons, and supplies the menu of
 * things that can be done with it. SpaceRow leaves the status to SpaceStatus and the menu to
 * SpaceMenu, which the list of sessions uses on its own as well. Menu entries either open a dialog
 * through the store or run an action, and the store's note on a running action disables the
 * latter.
 */
import { useEffect, useEffectEvent } from 'react'
import type { SpaceEntry } from '../../contract/spaces'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { StatusBadge } from '../../ui/badges'
import { Button } from '../../ui/button'
import { Icon, type IconName } from '../../ui/icons/icon'
import {
  DropdownMenu,
  DropdownMenuContent,
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuTrigger,
} from '../../ui/popups/dropdown-menu'
import { allowedSpaceActions } from '../state/allowed-actions'
import { runSpaceAction } from '../state/space-actions'
import { startChatInSpace } from '../state/space-follower'
import { openSpaceDialog, type SpaceAction, useSpacesStore } from '../state/spaces-store'
import { MissingFolder } from './missing-folder'
import { SpaceStatus } from './space-status'

/**
 * Typed by SpaceAction, so the compiler asks for an icon as soon as an action is added there.
 */
const icons: Record<SpaceAction, IconName> = {
  start: 'play',
  stop: 'stop',
  restart: 'restart',
  restart_opencode: 'refresh',
  setup: 'terminal',
  remove: 'delete-bin',
}

/**
 * With `showFolder` the row also prints the path of the project's folder, and offers other folders
 * if that one was not found. Only an explicit `false` in `found` counts as not found.
 */
export function SpaceRow({ space, showFolder = false }: { space: SpaceEntry; showFolder?: boolean }) {
  const { t } = useI18n()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const {
    id,
    name,
    machine,
    network,
    state,
    projectDirectory,
    projectFolder: { path, found },
  } = space
  return (
    <li data-space-row={id} className="flex min-h-12 flex-wrap items-center gap-3 py-2 ps-3 pe-2">
      <Icon name="box-3" className="shrink-0 text-muted-foreground" />
      {/* Where these words would have too little room beside the buttons, those go below them. */}
      <div className="flex min-w-0 flex-[1_1_10rem] flex-col gap-0.5">
        <p className="flex min-w-0 flex-wrap items-center gap-x-2 gap-y-1">
          <bdi className="truncate font-medium">{name}</bdi>
          {network && (
            <StatusBadge tone={network.mode === 'open' ? 'warning' : 'neutral'}>{t(`spaces.row.network.${network.mode}`)}</StatusBadge>
          )}
          {machine && <StatusBadge tone="neutral">{machine}</StatusBadge>}
        </p>
        {showFolder && path && (
          <bdi dir="ltr" className="block font-mono text-meta break-all text-muted-foreground">
            {formatPathForDisplay(path, home)}
          </bdi>
        )}
        {showFolder && found === false && <MissingFolder space={space} />}
        <SpaceStatus space={space} />
      </div>
      <span className="ms-auto flex shrink-0 items-center gap-3">
        {/* Chats of a closed project show nowhere. */}
        {state === 'running' && projectDirectory !== null && (
          <Button variant="outline" size="sm" onClick={() => startChatInSpace(id)}>
            {t('spaces.row.newChat')}
          </Button>
        )}
        <SpaceMenu space={space} />
      </span>
    </li>
  )
}

type SpaceMenuProps = { space: SpaceEntry; className?: string; onOpenChange?(isOpen: boolean): void }

/**
 * The default classes suit the row. A caller that passes its own replaces them altogether, so the
 * touch size is lost unless it is included.
 */
export function SpaceMenu({ space, className = 'shrink-0 pointer-coarse:size-touch', onOpenChange }: SpaceMenuProps) {
  const { t } = useI18n()
  // Disables the entries that run an action, so that no second one is begun from here meanwhile.
  // The entries for the apply and access dialogs stay usable.
  const isBusy = useSpacesStore((state) => state.actions.get(space.id)?.failure === null)
  const actions = allowedSpaceActions(space)
  const hasActions = actions.length > 0
  // An effect event calls the latest `onOpenChange` without being a dependency. A caller that
  // passes a new function on each render therefore doesn't set off the effect again.
  const noteGone = useEffectEvent(() => onOpenChange?.(false))
  // When the last allowed action goes while the menu is open, the whole menu is unmounted by the
  // return below. The caller is told here that it is closed, as it could otherwise go on treating
  // it as open. This also runs on a first render without actions. The hooks have to stand before
  // that return to keep their order.
  useEffect(() => {
    if (!hasActions) noteGone()
  }, [hasActions])
  if (!hasActions) return null
  // Access is offered for a running space only, apply for an 'exited' one too. The separator has
  // the same condition as apply, so it never stands first: a 'failed' space shows just its allowed
  // actions.
  const isRunning = space.state === 'running'
  return (
    <DropdownMenu onOpenChange={onOpenChange}>
      <DropdownMenuTrigger asChild>
        <Button variant="ghost" size="icon" className={className} aria-label={t('spaces.actions.menuAria', { label: space.name })}>
          <Icon name="more-2" />
        </Button>
      </DropdownMenuTrigger>
      <DropdownMenuContent align="end">
        {/* From a stopped space, too: the dialog starts it. */}
        {(isRunning || space.state === 'exited') && (
          <DropdownMenuItem onSelect={() => openSpaceDialog('apply', space.id)}>
            <Icon name="git-merge" />
            {t('spaces.actions.apply')}
          </DropdownMenuItem>
        )}
        {isRunning && (
          <DropdownMenuItem onSelect={() => openSpaceDialog('access', space.id)}>
            <Icon name="key" />
            {t('spaces.actions.access')}
          </DropdownMenuItem>
        )}
        {(isRunning || space.state === 'exited') && <DropdownMenuSeparator />}
        {actions.map((action) => (
          <DropdownMenuItem
            key={action}
            disabled={isBusy}
            variant={action === 'remove' ? 'destructive' : 'default'}
            onSelect={() => void runSpaceAction(space.id, action)}
          >
            <Icon name={icons[action]} />
            {t(`spaces.actions.${action}`)}
          </DropdownMenuItem>
        ))}
      </DropdownMenuContent>
    </DropdownMenu>
  )
}
