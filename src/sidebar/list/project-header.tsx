/*
 * Draws a project's header in two layers, so that a change among its sessions redraws as little as
 * possible. ProjectSectionHeader takes the row and passes the sessions on in a ref and their
 * number in a context; the memoized ProjectHeader builds the label, actions and tooltip from props
 * that need not change with them. Pressing the header folds the project, or opens the picker while
 * one project shows alone.
 */
import { createContext, memo, useContext, useLayoutEffect, useRef, type RefObject } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import { countStreamMetric } from '../../lib/stream-metrics'
import { useDirectoryStore } from '../../sessions/directory-store'
import { projectDisplayLabel } from '../../sessions/list-labels'
import { ProjectIcon } from '../../sessions/project-icon'
import { Icon } from '../../ui/icon'
import { Tooltip, TooltipContent, TooltipTrigger } from '../../ui/tooltip'
import type { SessionNode } from '../model/session-node'
import type { SidebarProject } from '../model/sidebar-group'
import type { ProjectRow } from '../model/sidebar-row'
import { toggleProject } from '../project-view-store'
import { placeOfContextMenu } from '../rows/action-menu'
import { useRowFocus } from '../rows/row-focus'
import { useSidebarOptions } from '../sidebar-options'
import { selectMenuPlace, setMenuPlace, useSidebarViewStore } from '../sidebar-view-store'
import { HiddenActivity } from './collapsed-activity-icon'
import { HeaderButton, HeaderCount, HeaderRow } from './header-parts'
import { useProjectFolderMissing } from './missing-folders'
import { ProjectActions } from './project-actions'
import { ProjectPicker } from './project-picker'
import type { Confirm } from './sidebar-actions'
import { useSingleProjectId } from './use-row-model'

/** None shows during a search: it would be taken for the number of matches. */
const SessionCountContext = createContext(0)

/**
 * Reads the number from the context itself, so a new count redraws this element and passes by the
 * memoized header around it.
 */
const SessionCount = () => <HeaderCount count={useContext(SessionCountContext)} />

/** This much runs with every change of one of the project's sessions; the header inside only when it has something else to show. */
export const ProjectSectionHeader = memo(function ProjectSectionHeader({ row, confirm }: { row: ProjectRow; confirm: Confirm }) {
  const { project, roots } = row.section
  // The ref object stays the same from render to render, so passing it down does not defeat the
  // memo, while its content follows the latest roots.
  const rootsRef = useRef(roots)
  // A layout effect runs before the browser paints, so an action chosen from what is on screen
  // finds the matching sessions.
  useLayoutEffect(() => {
    rootsRef.current = roots
  }, [roots])
  // A project with 3 roots passes a count of 3, and 0 during a search. Nested sessions are not
  // counted, as only the roots are.
  return (
    <SessionCountContext value={row.forceExpanded ? 0 : roots.length}>
      <ProjectHeader
        {...{ project, rootsRef, confirm }}
        rowKey={row.key}
        collapsed={row.forceExpanded ? undefined : row.collapsed}
        hiddenNodes={row.collapsed ? roots : null}
      />
    </SessionCountContext>
  )
})

type ProjectHeaderProps = {
  rowKey: string
  project: SidebarProject
  /** Undefined: a search holds it open. */
  collapsed: boolean | undefined
  /**
   * Null while the project is open, so its sessions can change without a redraw. A collapsed
   * header does take them as a prop, because its activity icon depends on them.
   */
  hiddenNodes: readonly SessionNode[] | null
  rootsRef: RefObject<readonly SessionNode[]>
  confirm: Confirm
}

/**
 * The memo compares props by identity. A confirm function or a project object built anew on each
 * render of the parent would undo it.
 */
const ProjectHeader = memo(function ProjectHeader(props: ProjectHeaderProps) {
  const { rowKey, project, collapsed, hiddenNodes, rootsRef, confirm } = props
  // Counts the renders that really happen, so a prop that defeats the memo shows up in this
  // metric.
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
  // Null means that the menu of this row is closed. The selector looks at this row's key, so the
  // place is kept per header.
  const menuPlace = useSidebarViewStore((view) => selectMenuPlace(view, rowKey))

  // Shared by both forms of the header below, so that the picker and the folding button show the
  // same things.
  const content = (
    <>
      <bdi className="truncate">{label}</bdi>
      {isMissing && <Icon name="alert" aria-label={t('sessions.sidebar.project.folderMissing')} className="size-3.5 text-warning" />}
      {hiddenNodes && <HiddenActivity nodes={hiddenNodes} />}
      {isPicker && <Icon name="arrow-down-s" className="size-3.5 text-muted-foreground" />}
      <SessionCount />
    </>
  )
  // The actions get the place from the store, and the row's context menu handler writes it there,
  // so a right click and the actions work on one and the same menu.
  const actions = <ProjectActions {...{ rowKey, project, label, menuPlace, rootsRef, confirm, findFocus }} />
  const glyph = <ProjectIcon project={project} />
  // The picker's button gets no collapsed state, since a press there opens the list of projects.
  // The other button folds, except when collapsed is undefined. The path in the tooltip is forced
  // to run left to right, so that its parts keep their order in a right-to-left language.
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
          <TooltipContent side={direction === 'rtl' ? 'left' : 'right'} sideOffset={16} className="wrap-anywhere">
            <div dir="ltr">{formatPathForDisplay(path, home)}</div>
            {isMissing && <div className="text-warning">{t('sessions.sidebar.project.folderMissing')}</div>}
          </TooltipContent>
        </Tooltip>
      )}
    </HeaderRow>
  )
})
