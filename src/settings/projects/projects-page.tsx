/*
 * Shows the settings of the project whose id the UI store holds, or an empty page with a button to
 * add one. When the first projects are there, an effect picks one if the stored id matches none;
 * from then on the id changes only from elsewhere, such as the projects list. The project's record
 * is looked up anew in each render, so a removed one leads to the empty page.
 */
import { useLayoutEffect } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { projectName, type ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useUIStore } from '../../shell/ui-store'
import { openAddProjectDialog } from '../../shell/add-project-request'
import { Button } from '../../ui/button'
import { EmptyPage } from '../agent/kit/empty-page'
import { SettingsPageFrame } from '../../kit/settings/page-frame'
import { ProjectTabContent, ProjectTabSwitch } from './project-settings'
import { useProjectTabStore } from './project-tabs'

/** The chosen project. One that is removed meanwhile isn't replaced by another: somebody may be typing. */
export function ProjectsPage() {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  const chosenId = useUIStore((state) => state.settingsProjectsSelectedId)
  const hasProjects = projects.length > 0
  // A layout effect, so that the choice is made before the browser paints and the empty page
  // doesn't flash. It depends on `hasProjects` alone: if b is removed from a and b, the flag stays
  // true, nothing runs, and b's id stays chosen.
  useLayoutEffect(() => {
    if (!hasProjects) return
    const { projects: listed, getActiveProject } = useProjectsStore.getState()
    const { settingsProjectsSelectedId, setSettingsProjectsSelectedId } = useUIStore.getState()
    if (listed.some(({ id }) => id === settingsProjectsSelectedId)) return
    // The active project goes first, then the top of the list. With a and b, neither active, and a
    // stored id that matches none, a is chosen.
    setSettingsProjectsSelectedId((getActiveProject() ?? listed[0]!).id)
  }, [hasProjects])

  const project = projects.find(({ id }) => id === chosenId)
  // The key makes everything below anew for another id, so that local state isn't carried from one
  // project into the next.
  if (project) return <ProjectSettings key={project.id} project={project} />
  return (
    <EmptyPage
      icon="folders"
      title={t(hasProjects ? 'settings.projects.page.empty.choose' : 'sessions.sidebar.empty.noSessions.addProject')}
      description={hasProjects ? t('settings.projects.page.gone') : undefined}
    >
      <Button variant="outline" size="sm" onClick={() => openAddProjectDialog()}>
        {t('settings.projects.sidebar.actions.addProject')}
      </Button>
    </EmptyPage>
  )
}

function ProjectSettings({ project }: { project: ProjectRecord }) {
  // The tab is in a store, not in local state, so it outlives the remount when another project is
  // chosen.
  const tab = useProjectTabStore((state) => state.tab)
  const setTab = useProjectTabStore((state) => state.setTab)
  const home = useDirectoryStore((state) => state.homeDirectory)
  return (
    <SettingsPageFrame
      title={projectName(project, home)}
      titleLeading={<ProjectIcon project={project} className="mx-1 scale-125" />}
      description={
        <bdi dir="ltr" title={project.path} className="truncate text-ui text-muted-foreground">
          {formatPathForDisplay(project.path, home)}
        </bdi>
      }
      showSaveStatus
    >
      <div className="mb-6">
        <ProjectTabSwitch tab={tab} onChange={setTab} />
      </div>
      <ProjectTabContent project={project} tab={tab} onLeave={() => useUIStore.getState().setSettingsDialogOpen(false)} />
    </SettingsPageFrame>
  )
}
