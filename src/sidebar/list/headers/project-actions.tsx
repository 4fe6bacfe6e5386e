/*
 * Puts together the buttons of a project's header: new worktree, project menu and new session.
 * Whether the folder is a Git repository comes from the git store and decides on the worktree
 * button, the label of the last button and what the menu is told. The place of the open menu is
 * kept in the sidebar's view store under the row's key.
 */
import type { RefObject } from 'react'
import { useGitStore } from '../../../git/state/git-store'
import { useI18n } from '../../../i18n/i18n-provider'
import { isVSCodeWebView } from '../../../runtime/platform'
import { IconButton } from '../../../ui/icon-button'
import { lateModule, useLateModule } from '../../../ui/late-module'
import type { SessionNode } from '../../model/session-node'
import type { SidebarProject } from '../../model/sidebar-group'
import { ActionMenu } from '../../../kit/rows/action-menu'
import type { FindFocus } from '../../../ui/row-focus'
import { useSidebarOptions } from '../../sidebar-options'
import { setMenuPlace, type MenuPlace } from '../../../shell/sidebar-view-store'
import { openDraft, openDraftInNewWorktree } from '../sidebar-actions'

type ProjectActionsProps = {
  rowKey: string
  project: SidebarProject
  label: string
  menuPlace: MenuPlace | null
  /**
   * A ref, so that the menu can read the current sessions without these buttons being drawn again
   * for each change.
   */
  rootsRef: RefObject<readonly SessionNode[]>
  findFocus: FindFocus
}

/**
 * The menu's entries are a module of their own; until it has arrived, the menu has no content.
 */
const lateItems = lateModule(() => import('./project-menu-items'))

/** The buttons at the end of a project's header. */
export function ProjectActions({ rowKey, project, label, menuPlace, rootsRef, findFocus }: ProjectActionsProps) {
  const { t } = useI18n()
  const { id, normalizedPath: path } = project
  const { hideDirectoryControls, alwaysShowActions } = useSidebarOptions()
  // A folder the git store has no entry for counts as no repository, so the worktree button
  // appears only once that is known.
  const isRepo = useGitStore((state) => state.directories.get(path)?.isGitRepo === true) && !isVSCodeWebView()
  const items = useLateModule(lateItems, true)
  // Where the actions always show, the worktree button is left out to keep the row short of
  // buttons; `isRepo` still reaches the menu.
  return (
    <>
      {isRepo && !hideDirectoryControls && !alwaysShowActions && (
        <IconButton
          icon="node-tree"
          label={t('sessions.sidebar.project.actions.newWorktree')}
          className="mv-row-action"
          onClick={() => void openDraftInNewWorktree(project)}
        />
      )}
      {!hideDirectoryControls && (
        <ActionMenu
          label={t('sessions.sidebar.project.actions.projectMenu')}
          place={menuPlace}
          onPlaceChange={(place) => setMenuPlace(rowKey, place)}
          findFocus={findFocus}
          className="mv-row-action"
        >
          {items && <items.ProjectMenuItems {...{ project, isRepo, label, rootsRef }} />}
        </ActionMenu>
      )}
      <IconButton
        icon="add"
        label={t(`sessions.sidebar.project.actions.${isRepo ? 'newDraftSession' : 'newSession'}`)}
        className="mv-row-action"
        onClick={() => openDraft({ selectedProjectId: id, directoryOverride: path })}
      />
    </>
  )
}
