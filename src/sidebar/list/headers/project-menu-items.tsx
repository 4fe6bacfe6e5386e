/*
 * Fills a project's dropdown menu with the actions that apply to it at the moment.
 * ProjectMenuItems reads the project, the available pages, the manual order and the place of the
 * server, and leaves an entry out where it does not apply, instead of greying it out. Item draws
 * an entry from its action name. Choosing one hands the work to a store or to an action function,
 * so no state is held here; the surrounding menu comes from the caller.
 */
import type { RefObject } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { getRuntimeApis } from '../../../runtime/apis'
import { isServerOnThisDevice } from '../../../runtime/server-place'
import { useLayoutViews } from '../../../shell/layout-views'
import { formatShortcutBinding } from '../../../shell/shortcuts/labels'
import { useUIStore } from '../../../shell/ui-store'
import { Icon, type IconName } from '../../../ui/icons/icon'
import { DropdownMenuItem, DropdownMenuSeparator } from '../../../ui/popups/dropdown-menu'
import type { SessionNode } from '../../model/session-node'
import type { SidebarProject } from '../../model/sidebar-group'
import { archiveAllInProject } from '../../projects/archive-all'
import { closeProject } from '../../projects/close-project'
import { moveProject, readManualProjectOrder } from '../../sidebar-projects'
import { setEditingProjectId } from '../../../shell/sidebar-view-store'
import { openDraft, openDraftInNewWorktree, revealProjectFolder } from '../sidebar-actions'
import { useCanReorder } from '../virtual-list/reordering'

/**
 * Each name is also the last part of a translation key under sessions.sidebar.project.actions, so
 * a new action needs a text there too.
 */
type ProjectAction =
  | 'newSession'
  | 'newWorktree'
  | 'manageWorktrees'
  | 'manageSpaces'
  | 'openFolder'
  | 'edit'
  | 'moveUp'
  | 'moveDown'
  | 'archiveAll'
  | 'closeProject'

type ItemProps = { icon: IconName; action: ProjectAction; keys?: string; isDestructive?: boolean; onSelect(): unknown }

/**
 * The keys are only printed as a hint. Nothing here listens for them, and the hint is hidden from
 * screen readers and on coarse pointers.
 */
function Item({ icon, action, keys, isDestructive, onSelect }: ItemProps) {
  const { t } = useI18n()
  return (
    <DropdownMenuItem variant={isDestructive ? 'destructive' : 'default'} onSelect={onSelect}>
      <Icon name={icon} />
      {t(`sessions.sidebar.project.actions.${action}`)}
      {keys && (
        <kbd aria-hidden="true" className="ms-auto ps-4 font-sans text-micro text-muted-foreground pointer-coarse:hidden">
          {formatShortcutBinding(keys)}
        </kbd>
      )}
    </DropdownMenuItem>
  )
}

type ProjectMenuItemsProps = {
  project: SidebarProject
  isRepo: boolean
  label: string
  /**
   * A ref, so that archiveAll reads the sessions at the moment it is chosen, and a change among
   * them does not have to redraw the menu.
   */
  rootsRef: RefObject<readonly SessionNode[]>
}

export function ProjectMenuItems({ project, isRepo, label, rootsRef }: ProjectMenuItemsProps) {
  const { t } = useI18n()
  const { id, normalizedPath: path } = project
  // The folder opens on the screen of the server.
  const canOpenFolder = isServerOnThisDevice() && getRuntimeApis()?.files?.revealPath !== undefined
  // The selector yields a boolean, so the menu is redrawn when the page appears or goes, not when
  // the page changes to another project.
  const hasWorktreesPage = useLayoutViews((state) => state.pages.worktreesPageProjectId !== undefined)
  const hasSpacesPage = useLayoutViews((state) => state.pages.spacesPageProjectId !== undefined)
  const usesSpaces = useUIStore((state) => state.isolatedSpacesEnabled)
  // Where reordering is not possible the order is empty, so no neighbour is found and both move
  // entries stay away.
  const order = useCanReorder('project-header') ? readManualProjectOrder() : []
  // With the order a, b, c and the id b this gives a and c. For a, the index before it is -1,
  // which reads as undefined and drops moveUp; for c, the same happens to moveDown.
  const [above, below] = [order[order.indexOf(id) - 1], order[order.indexOf(id) + 1]]
  // The session switcher closes first, so that it does not stay open over the page.
  const openWorktreesPage = () => {
    useUIStore.getState().setSessionSwitcherOpen(false)
    useUIStore.getState().setWorktreesPageProjectId(id)
  }
  const openSpacesPage = () => {
    useUIStore.getState().setSessionSwitcherOpen(false)
    useUIStore.getState().setSpacesPageProjectId(id)
  }
  // A repository starts new work in a new worktree, any other folder starts a draft in the folder
  // itself. A move passes the neighbour's id as the place to go to.
  return (
    <>
      {isRepo ? (
        <Item icon="node-tree" action="newWorktree" onSelect={() => openDraftInNewWorktree(project)} />
      ) : (
        <Item icon="add" action="newSession" onSelect={() => openDraft({ selectedProjectId: id, directoryOverride: path })} />
      )}
      {isRepo && hasWorktreesPage && <Item icon="git-branch" action="manageWorktrees" onSelect={openWorktreesPage} />}
      {isRepo && hasSpacesPage && usesSpaces && <Item icon="box-3" action="manageSpaces" onSelect={openSpacesPage} />}
      {canOpenFolder && <Item icon="folder-received" action="openFolder" onSelect={() => revealProjectFolder(path, t)} />}
      <Item icon="pencil" action="edit" onSelect={() => setEditingProjectId(id)} />
      {above && <Item icon="arrow-up" action="moveUp" keys="alt+arrowup" onSelect={() => moveProject(id, above)} />}
      {below && <Item icon="arrow-down" action="moveDown" keys="alt+arrowdown" onSelect={() => moveProject(id, below)} />}
      <DropdownMenuSeparator />
      <Item icon="archive" action="archiveAll" onSelect={() => archiveAllInProject(label, rootsRef.current, t)} />
      <Item icon="close" action="closeProject" isDestructive onSelect={() => closeProject(id)} />
    </>
  )
}
