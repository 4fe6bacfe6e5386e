/*
 * Shows the settings of whichever project the sidebar's view store names as being edited, so
 * opening and closing both happen by changing that id. The outer component looks up the project
 * and controls the dialog, and the inner one holds the chosen tab and draws header, tabs and
 * content.
 */
import { useRef, useState } from 'react'
import { formatPathForDisplay } from '../../lib/paths'
import { useDeviceInfo } from '../../runtime/platform'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore, type ProjectRecord } from '../../sessions/projects/projects-store'
import { SettingsSaveStatus } from '../../kit/settings/save-status'
import { ProjectTabContent, ProjectTabSwitch } from '../../settings/projects/project-settings'
import type { ProjectTab } from '../../settings/projects/project-tabs'
import { leaveForms } from '../../shell/unsaved-forms'
import { Dialog, DialogContent, DialogDescription, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'
import { useLastShown } from '../../ui/use-last-shown'
import { setEditingProjectId, useSidebarViewStore } from '../../shell/sidebar-view-store'

/**
 * Clearing the id is what closes the dialog, since its open state is derived from it. The dialog's
 * own closing passes this through leaveForms, while the tab content gets it directly as onLeave.
 */
const close = () => setEditingProjectId(null)

/** All settings of one project. */
export function ProjectEditDialog() {
  const projectId = useSidebarViewStore((state) => state.editingProjectId)
  // Falls back to null for an id that matches no project, so the dialog also closes when its
  // project disappears from the list.
  const project = useProjectsStore(({ projects }) => projects.find(({ id }) => id === projectId) ?? null)
  // The open state follows project, but the content follows this value, so there is still
  // something to draw after project has turned null. Its id is the key of the content: switching
  // to another project mounts it afresh.
  const shown = useLastShown(project)
  const { hasTouchOnlyPointer } = useDeviceInfo()
  const dialogRef = useRef<HTMLDivElement>(null)
  return (
    <Dialog open={project !== null} onOpenChange={(open) => !open && void leaveForms(close)}>
      <DialogContent
        ref={dialogRef}
        data-settings-view="true"
        // The keyboard of a screen would hide most of what there is to choose.
        initialFocus={hasTouchOnlyPointer ? dialogRef : undefined}
        className="h-[85dvh] max-h-180 max-w-3xl gap-0 overflow-hidden p-0"
      >
        {shown && <ProjectSettings key={shown.id} project={shown} />}
      </DialogContent>
    </Dialog>
  )
}

function ProjectSettings({ project }: { project: ProjectRecord }) {
  const home = useDirectoryStore((state) => state.homeDirectory)
  // Belongs to one mounted project, so another project starts at the general tab again instead of
  // inheriting the last choice.
  const [tab, setTab] = useState<ProjectTab>('general')
  return (
    <>
      <div className="flex flex-col gap-3 border-b border-border p-5 pb-3">
        <DialogHeader className="min-w-0 text-start">
          <DialogTitle className="flex min-w-0 items-center gap-2 ps-0 pe-6">
            <ProjectIcon project={project} />
            <bdi className="truncate">{projectName(project, home)}</bdi>
          </DialogTitle>
          <DialogDescription className="truncate">
            <span dir="ltr">{formatPathForDisplay(project.path, home)}</span>
          </DialogDescription>
        </DialogHeader>
        <div className="flex flex-wrap items-center justify-between gap-x-4 gap-y-2">
          <ProjectTabSwitch tab={tab} onChange={setTab} />
          <SettingsSaveStatus />
        </div>
      </div>
      <ScrollableOverlay outerClassName="min-h-0 flex-1" className="[scrollbar-gutter:stable]">
        <div className="@container p-5">
          <ProjectTabContent project={project} tab={tab} onLeave={close} />
        </div>
      </ScrollableOverlay>
    </>
  )
}
