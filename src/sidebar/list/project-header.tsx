import { memo, useLayoutEffect, useRef, type RefObject } from 'react'
import { useGitStore } from '../../git/git-store'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import { countStreamMetric } from '../../lib/stream-metrics'
import { isVSCodeWebView } from '../../runtime/platform'
import { useDirectoryStore } from '../../sessions/directory-store'
import { projectDisplayLabel } from '../../sessions/list-labels'
import { ProjectIcon } from '../../sessions/project-icon'
import { Icon } from '../../ui/icon'
import { IconButton } from '../../ui/icon-button'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip'
import type { SessionNode } from '../model/session-node'
import type { SidebarProject } from '../model/sidebar-group'
import type { ProjectRow } from '../model/sidebar-row'
import { toggleProject } from '../project-view-store'
import { ActionMenu, placeOfContextMenu } from '../rows/action-menu'
import { useRowFocus } from '../rows/row-focus'
import { useSidebarMenuState } from '../rows/use-menu-state'
import { useSidebarOptions } from '../sidebar-options'
import { HiddenActivity } from './collapsed-activity-icon'
import { HeaderButton, HeaderCount, HeaderRow } from './header-parts'
import { useProjectFolderMissing } from './missing-folders'
import { ProjectMenuItems, ProjectPicker } from './project-menus'
import { archiveAllInProject, openDraft, openDraftInNewWorktree, type Confirm } from './sidebar-actions'
import { SortableHeader } from './sortable-header'
import { useSingleProjectId } from './use-row-model'

/** This much runs with every change of one of the project's sessions; the header inside only when it has something else to show. */
export const ProjectSectionHeader = memo(function ProjectSectionHeader({ row, confirm }: { row: ProjectRow; confirm: Confirm }) {
  const { project, roots } = row.section
  const rootsRef = useRef(roots)
  useLayoutEffect(() => {
    rootsRef.current = roots
  }, [roots])
  return (
    <SortableHeader rowKey={row.key} kind={row.kind} peerGroup="projects">
      <ProjectHeader
        {...{ project, rootsRef, confirm }}
        collapsed={row.forceExpanded ? undefined : row.collapsed}
        hiddenNodes={row.collapsed ? roots : null}
        sessionCount={row.forceExpanded ? 0 : roots.length}
      />
    </SortableHeader>
  )
})

type ProjectHeaderProps = {
  project: SidebarProject
  /** Undefined: a search holds it open. */
  collapsed: boolean | undefined
  hiddenNodes: readonly SessionNode[] | null
  /** None shows during a search: it would be taken for the number of matches. */
  sessionCount: number
  rootsRef: RefObject<readonly SessionNode[]>
  confirm: Confirm
}

const ProjectHeader = memo(function ProjectHeader(props: ProjectHeaderProps) {
  const { project, collapsed, hiddenNodes, sessionCount, rootsRef, confirm } = props
  countStreamMetric('ui.sidebar_project_header.render')
  const { t } = useI18n()
  const { id, normalizedPath: path } = project
  const { hideDirectoryControls, alwaysShowActions } = useSidebarOptions()
  const home = useDirectoryStore((state) => state.homeDirectory)
  const label = projectDisplayLabel(project, home)!
  const isRepo = useGitStore((state) => state.directories.get(path)?.isGitRepo === true) && !isVSCodeWebView()
  const isPicker = useSingleProjectId() !== null
  const isMissing = useProjectFolderMissing(path)
  const rowRef = useRef<HTMLDivElement>(null)
  const { findFocus, onFocus, onBlur } = useRowFocus(rowRef)
  const menu = useSidebarMenuState(`project:${id}`)

  const content = (
    <>
      <bdi className="truncate">{label}</bdi>
      {isMissing && <Icon name="alert" aria-label={t('sessions.sidebar.project.folderMissing')} className="size-3.5 text-warning" />}
      {hiddenNodes && <HiddenActivity nodes={hiddenNodes} />}
      {isPicker && <Icon name="arrow-down-s" className="size-3.5 text-muted-foreground" />}
      <HeaderCount count={sessionCount} />
    </>
  )
  const actions = (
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
          place={menu.place}
          onPlaceChange={menu.setPlace}
          findFocus={findFocus}
          className="mv-row-action"
        >
          <ProjectMenuItems {...{ project, isRepo }} onArchiveAll={() => void archiveAllInProject(label, rootsRef.current, confirm, t)} />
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
  const glyph = <ProjectIcon project={project} />
  return (
    <HeaderRow
      ref={rowRef}
      data-sidebar-sticky-header
      isMenuOpen={menu.place !== null}
      className="font-semibold"
      onContextMenu={hideDirectoryControls ? undefined : (event) => menu.setPlace(placeOfContextMenu(event))}
      {...{ actions, onFocus, onBlur }}
    >
      {isPicker ? (
        <ProjectPicker projectId={id}>
          <HeaderButton glyph={glyph} aria-label={t('sessions.sidebar.project.selectAria', { project: label })}>{content}</HeaderButton>
        </ProjectPicker>
      ) : (
        <Tooltip>
          <TooltipTrigger asChild>
            {/* On a Mac a press with Ctrl asks for the context menu. */}
            <HeaderButton {...{ glyph, collapsed }} onClick={({ ctrlKey }) => collapsed !== undefined && !ctrlKey && toggleProject(id)}>
              {content}
            </HeaderButton>
          </TooltipTrigger>
          <TooltipContent side="right" sideOffset={16} className="wrap-anywhere">
            <div dir="ltr">{formatPathForDisplay(path, home)}</div>
            {isMissing && <div className="text-warning">{t('sessions.sidebar.project.folderMissing')}</div>}
          </TooltipContent>
        </Tooltip>
      )}
    </HeaderRow>
  )
})
