/*
 * Draws the header of a project and keeps its costly parts from being drawn with each change of a
 * session. The outer component takes the row and hands it on in two ways: through a context, which
 * only the button reads, and through a ref to the sessions for the menu. The memoized middle part
 * gets only the key, the project and that ref. With a single project chosen, the button opens a
 * picker instead of folding the list.
 */
import { createContext, memo, useContext, useLayoutEffect, useRef, type ComponentProps, type RefObject } from 'react'
import { useI18n } from '../../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../../lib/paths'
import { countStreamMetric } from '../../../lib/stream-metrics'
import { useDirectoryStore } from '../../../sessions/directories/directory-store'
import { projectDisplayLabel } from '../../../sessions/lists/list-labels'
import { ProjectIcon } from '../../../sessions/projects/project-icon'
import { folderInWorktree, listWorktreesOf } from '../../../sessions/worktrees/worktree-records'
import { useSessionUiStore } from '../../../sessions/session-ui-store'
import { useRunningActions } from '../../../shell/running-actions'
import { Icon } from '../../../ui/icons/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../../ui/popups/tooltip'
import type { SessionNode } from '../../model/session-node'
import type { SidebarProject } from '../../model/sidebar-group'
import type { ProjectRow } from '../../model/sidebar-row'
import { toggleProject } from '../../project-view-store'
import { placeOfContextMenu } from '../../../kit/rows/action-menu'
import { useRowFocus } from '../../../ui/row-focus'
import { Mark } from '../../rows/session-status'
import { useSidebarOptions } from '../../sidebar-options'
import { setMenuPlace, useSidebarViewStore } from '../../../shell/sidebar-view-store'
import { useProjectFolderMissing } from '../missing-folders'
import { useSingleProjectId } from '../use-row-model'
import { HiddenActivity } from './collapsed-activity-icon'
import { HeaderButton, HeaderCount, HeaderRow } from './header-parts'
import { ProjectActions } from './project-actions'
import { ProjectPicker } from './project-picker'

/** The row changes with every session of the project. Only the header's button hears of it: tooltip and menu are dear to draw. */
const RowContext = createContext<ProjectRow | null>(null)

export const ProjectSectionHeader = memo(function ProjectSectionHeader({ row }: { row: ProjectRow }) {
  const { project, roots } = row.section
  // The ref object stays the same for the life of the header, so it can be passed through `memo`
  // without causing a render.
  const rootsRef = useRef(roots)
  // `useRef` takes `roots` only at the first render. This brings the ref up to date after each
  // change, before the browser paints and the user can open the menu on old sessions.
  useLayoutEffect(() => {
    rootsRef.current = roots
  }, [roots])
  return (
    <RowContext value={row}>
      <ProjectHeader {...{ project, rootsRef }} rowKey={row.key} />
    </RowContext>
  )
})

type ProjectHeaderProps = { rowKey: string; project: SidebarProject; rootsRef: RefObject<readonly SessionNode[]> }

/**
 * Don't pass the row or its sessions in as props: they change often, and `memo` would no longer
 * hold back the tooltip and the menu.
 */
const ProjectHeader = memo(function ProjectHeader({ rowKey, project, rootsRef }: ProjectHeaderProps) {
  countStreamMetric('ui.sidebar_project_header.render')
  const { t, direction } = useI18n()
  const { id, normalizedPath: path } = project
  const { hideDirectoryControls } = useSidebarOptions()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const label = projectDisplayLabel(project, home)!
  const isPicker = useSingleProjectId() !== null
  const isMissing = useProjectFolderMissing(path)
  const rowRef = useRef<HTMLDivElement>(null)
  const { findFocus, onFocus, onBlur } = useRowFocus(rowRef)
  // Rows without the open menu select null, so opening or moving a menu redraws only the headers
  // it concerns.
  const menuPlace = useSidebarViewStore((view) => (view.openSidebarMenuKey === rowKey ? view.menuPlace : null))

  const actions = <ProjectActions {...{ rowKey, project, label, menuPlace, rootsRef, findFocus }} />
  // One element for both cases: the tooltip's trigger, with `asChild`, adds its own handlers and
  // ref to it, which is why `ProjectButton` has to pass on the props it doesn't know.
  const button = <ProjectButton {...{ label, isMissing, isPicker }} />
  return (
    <HeaderRow
      ref={rowRef}
      data-sidebar-sticky-header
      isMenuOpen={menuPlace !== null}
      className="font-semibold"
      onContextMenu={hideDirectoryControls ? undefined : (event) => setMenuPlace(rowKey, placeOfContextMenu(event))}
      {...{ actions, onFocus, onBlur }}
    >
      {isPicker ? (
        <ProjectPicker projectId={id}>{button}</ProjectPicker>
      ) : (
        <Tooltip>
          <TooltipTrigger asChild>{button}</TooltipTrigger>
          <TooltipContent side={direction === 'rtl' ? 'left' : 'right'} sideOffset={16} className="wrap-anywhere">
            <div dir="ltr">{formatPathForDisplay(path, home)}</div>
            {isMissing && <div className="text-warning">{t('sessions.sidebar.project.folderMissing')}</div>}
          </TooltipContent>
        </Tooltip>
      )}
    </HeaderRow>
  )
})

/** In the project's folder or in one of its worktrees. */
function useRunsAction(root: string): boolean {
  const folders = useRunningActions((state) => state.folders)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  // `folders` is one string with a folder per line, so two actions in /p and /p/tree arrive as
  // '/p\n/p/tree'. With none running there is nothing to split.
  if (!folders) return false
  // Folders are compared as a whole: an action in a subfolder of the project doesn't count unless
  // that is the folder of a worktree.
  const own = new Set([root, ...listWorktreesOf(worktrees, root).map(folderInWorktree)])
  return folders.split('\n').some((folder) => own.has(folder))
}

type ProjectButtonProps = ComponentProps<'button'> & { label: string; isMissing: boolean; isPicker: boolean }

function ProjectButton({ label, isMissing, isPicker, onClick, ...props }: ProjectButtonProps) {
  const { t } = useI18n()
  // The context has a value only below `ProjectSectionHeader`; drawn elsewhere, this would fail on
  // null.
  const {
    section: { project, roots },
    collapsed,
    forceExpanded,
  } = useContext(RowContext)!
  const runsAction = useRunsAction(project.normalizedPath)
  // With a picker the click belongs to the picker, and during a search the project stays open. In
  // both cases the chevron goes as well.
  const canToggle = !isPicker && !forceExpanded
  return (
    <HeaderButton
      {...props}
      glyph={<ProjectIcon project={project} />}
      collapsed={canToggle ? collapsed : undefined}
      aria-label={isPicker ? t('sessions.sidebar.project.selectAria', { project: label }) : undefined}
      onClick={(event) => {
        // The handler from the trigger around the button runs first, and also where the project
        // can't be folded.
        onClick?.(event)
        // On a Mac a press with Ctrl asks for the context menu.
        if (canToggle && !event.ctrlKey) toggleProject(project.id)
      }}
    >
      <bdi className="truncate">{label}</bdi>
      {runsAction && <Mark icon="pulse" label={t('sessions.sidebar.projectAction.active')} className="text-info" />}
      {isMissing && <Icon name="alert" aria-label={t('sessions.sidebar.project.folderMissing')} className="size-3.5 text-warning" />}
      {collapsed && <HiddenActivity nodes={roots} />}
      {isPicker && <Icon name="arrow-down-s" className="size-3.5 text-muted-foreground" />}
      {/* During a search it would be taken for the number of matches. */}
      {!forceExpanded && <HeaderCount count={roots.length} />}
    </HeaderButton>
  )
}
