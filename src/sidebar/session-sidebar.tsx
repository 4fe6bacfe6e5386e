import { useMemo, useRef } from 'react'
import { countStreamMetric } from '../lib/stream-metrics'
import { isVSCodeWebView, useDeviceInfo } from '../runtime/platform'
import { useUIStore } from '../shell/ui-store'
import { lateModule, useLateModule } from '../ui/late-module'
import { TooltipProvider } from '../ui/popups/tooltip'
import { SidebarFooter } from './frame/footer'
import { SidebarToolbar } from './frame/toolbar'
import { SessionSidebarBody } from './list/sidebar-body'
import { SidebarOptionsContext, type SidebarOptions } from './sidebar-options'
import { useSidebarViewStore } from '../shell/sidebar-view-store'

type SessionSidebarProps = Partial<Omit<SidebarOptions, 'alwaysShowActions'>> & {
  /** While it is not, it asks git nothing, loads nothing ahead and leaves the search key alone. */
  isVisible?: boolean
  /** Only the main group of the active project shows. */
  showOnlyMainWorkspace?: boolean
}

/** Every session of the server, by project. It fills the height that it is given. */
export function SessionSidebar(props: SessionSidebarProps) {
  const { isVisible = true, showOnlyMainWorkspace = false } = props
  const { mobileVariant = false, allowReselect = false, hideDirectoryControls = false, onSessionSelected, RowFrame } = props
  countStreamMetric('ui.session_sidebar.render')
  const sidebarRef = useRef<HTMLDivElement>(null)
  const alwaysShowActions = useDeviceInfo().isTablet || mobileVariant
  const options = useMemo(() => {
    return { mobileVariant, alwaysShowActions, allowReselect, hideDirectoryControls, onSessionSelected, RowFrame }
  }, [mobileVariant, alwaysShowActions, allowReselect, hideDirectoryControls, onSessionSelected, RowFrame])
  return (
    <SidebarOptionsContext value={options}>
      <TooltipProvider delay={400} closeDelay={0} timeout={300}>
        <div ref={sidebarRef} className="flex h-full min-h-0 flex-col">
          <SidebarToolbar {...{ isVisible, sidebarRef }} />
          <SessionSidebarBody {...{ isVisible, showOnlyMainWorkspace }} />
          {!isVSCodeWebView() && <SidebarFooter />}
          <ProjectEditing />
        </div>
      </TooltipProvider>
    </SidebarOptionsContext>
  )
}

const lateEditDialog = lateModule(() => import('./frame/project-edit-dialog'), { isOnDemand: true })

function ProjectEditing() {
  const dialog = useLateModule(
    lateEditDialog,
    useSidebarViewStore((view) => view.editingProjectId !== null),
  )
  return dialog && <dialog.ProjectEditDialog />
}

const lateSwipedRow = lateModule(() => import('./rows/swipe/swiped-row'), { isOnDemand: true })

/** The sidebar at the side of the main window. On tablets a finger pushes its rows aside, as on phones. */
export function WindowSidebar() {
  const swipes = useLateModule(lateSwipedRow, useDeviceInfo().isTablet)
  return <SessionSidebar isVisible={useUIStore((state) => state.isSidebarOpen)} RowFrame={swipes?.SwipedRow} />
}
