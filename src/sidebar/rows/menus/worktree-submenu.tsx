/*
 * Offers the worktrees that a session can move to, and an entry that makes a new one. Each opening
 * draws the cached targets first and replaces them when the refresh settles. A counter shared by
 * all openings decides whether a late answer may still be drawn. Choosing an entry hands over to
 * startSessionTreeMove, which reports success and failure itself, so nothing here waits for the
 * move.
 */
import { useRef, useState } from 'react'
import { spaceIdOfDirectory } from '../../../contract/space-folders'
import { worktreeDisplayName } from '../../../git/worktrees/worktree-names'
import { useI18n } from '../../../i18n/i18n-provider'
import type { SessionRecord } from '../../../runtime/opencode/records'
import { MenuItemHint } from '../../../kit/rows/menu-action'
import { worktreeTieOf } from '../../../sessions/directories/session-directory'
import type { WorktreeMetadata } from '../../../sessions/worktrees/worktree-records'
import { Icon } from '../../../ui/icons/icon'
import {
  DropdownMenuItem,
  DropdownMenuSeparator,
  DropdownMenuSub,
  DropdownMenuSubContent,
  DropdownMenuSubTrigger,
} from '../../../ui/popups/dropdown-menu'
import type { WorktreeTarget } from '../../model/worktree-targets'
import { loadSessionWorktreeTargets } from '../../move-targets'
import { startSessionTreeMove } from '../moving/start-session-move'
import { useMoveObstacle } from './menu-items'

type WorktreeSubmenuProps = { session: SessionRecord; directory: string; projectId?: string | null; worktree?: WorktreeMetadata | null }

/** Nothing for a chat of an isolated space: it can't leave that. */
export function WorktreeSubmenu(props: WorktreeSubmenuProps) {
  // The check stands in a component of its own, so that the hooks of MoveSubmenu don't run at all
  // for such a chat.
  return spaceIdOfDirectory(props.directory) === null ? <MoveSubmenu {...props} /> : null
}

/** Shows the worktrees that are known at once, and asks git for the rest. */
function MoveSubmenu({ session: root, directory, projectId = null, worktree }: WorktreeSubmenuProps) {
  const { t } = useI18n()
  // Undefined means that the move is possible. Otherwise it is a translation key: its text becomes
  // the hint, and the trigger and the entries are disabled, even if it turns up while the submenu
  // is open.
  const obstacle = useMoveObstacle(root)
  const [{ targets, hasFailed }, setListing] = useState({ targets: [] as readonly WorktreeTarget[], hasFailed: false })
  // A ref and not state: counting must not draw again, and a late answer has to read the newest
  // number.
  const generation = useRef(0)

  const follow = (isOpen: boolean) => {
    // Closing counts too. Opening makes it 1 and closing 2, so an answer that belongs to 1 is
    // dropped, even if the submenu has been opened again as 3.
    const own = (generation.current += 1)
    if (!isOpen) return
    // The worktree given by the caller wins over the tie looked up for the session; null if there
    // is neither.
    const currentWorktree = worktree ?? worktreeTieOf({ id: root.id, directory }) ?? null
    const { cachedTargets, refreshTargets } = loadSessionWorktreeTargets({ projectId, sourceDirectory: directory, currentWorktree })
    setListing({ targets: cachedTargets, hasFailed: false })
    // A failed refresh keeps the cached targets in place and only adds the disabled error row
    // below them.
    refreshTargets.then(
      (fresh) => own === generation.current && setListing({ targets: fresh, hasFailed: false }),
      () => own === generation.current && setListing({ targets: cachedTargets, hasFailed: true }),
    )
  }

  return (
    <DropdownMenuSub onOpenChange={follow}>
      <MenuItemHint hint={obstacle && t(obstacle)}>
        <DropdownMenuSubTrigger disabled={obstacle !== undefined} data-session-worktree-submenu-trigger={root.id}>
          <Icon name="folder-shared" />
          {t('sessions.sidebar.session.menu.moveToWorktreeTargets')}
        </DropdownMenuSubTrigger>
      </MenuItemHint>
      <DropdownMenuSubContent className="min-w-55" data-session-worktree-submenu={root.id}>
        {targets.map(({ metadata, isPrimary, isCurrent }) => (
          <DropdownMenuItem
            key={metadata.path}
            title={metadata.path}
            data-session-worktree-target={metadata.path}
            disabled={isCurrent || metadata.worktreeStatus !== 'ready' || obstacle !== undefined}
            onSelect={() => void startSessionTreeMove({ kind: 'existing', root, destination: metadata })}
          >
            <Icon name={isPrimary ? 'git-repository' : 'git-branch'} />
            <bdi className="max-w-64 grow wrap-anywhere">
              {isPrimary ? t('sessions.sidebar.session.moveToWorktree.projectFolder') : worktreeDisplayName(metadata)}
            </bdi>
            {isCurrent && <Icon name="check" aria-label={t('sessions.sidebar.session.moveToWorktree.current')} />}
          </DropdownMenuItem>
        ))}
        {hasFailed && (
          <DropdownMenuItem disabled data-session-worktree-refresh-state="error">
            {t('sessions.sidebar.session.moveToWorktree.loadFailed')}
          </DropdownMenuItem>
        )}
        <DropdownMenuSeparator />
        <MenuItemHint hint={t('sessions.sidebar.session.moveToWorktree.tooltip')}>
          <DropdownMenuItem
            data-session-worktree-new-action="true"
            disabled={obstacle !== undefined}
            onSelect={() => void startSessionTreeMove({ kind: 'quick', root })}
          >
            <Icon name="add" />
            {t('sessions.sidebar.session.menu.newWorktree')}
          </DropdownMenuItem>
        </MenuItemHint>
      </DropdownMenuSubContent>
    </DropdownMenuSub>
  )
}
