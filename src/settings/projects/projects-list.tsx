/*
 * Shows the stored projects as a list in the settings and hands the choice to the UI store. The
 * list keeps no state of its own: a click writes the project's id to the store, and what reads
 * that id there, such as the projects page, follows. With `onItemSelect`, the caller hears of the
 * click as well and no row is marked.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { formatPathForDisplay } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useUIStore } from '../../shell/ui-store'
import { openAddProjectDialog } from '../../shell/add-project-request'
import { ItemList } from '../agent/kit/lists/item-list'

export function ProjectsList({ onItemSelect }: { onItemSelect?: () => void }) {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  const home = useDirectoryStore((state) => state.homeDirectory)
  const chosenId = useUIStore((state) => state.settingsProjectsSelectedId)
  return (
    <ItemList
      title={t('settings.page.projects.title')}
      add={{ label: t('settings.projects.sidebar.actions.addProject'), onAdd: () => openAddProjectDialog() }}
      sections={[
        {
          items: projects.map((project) => ({
            name: project.id,
            label: projectName(project),
            description: formatPathForDisplay(project.path, home),
            icon: <ProjectIcon project={project} />,
          })),
        },
      ]}
      // Where a choice leads on, nothing is chosen yet.
      selected={onItemSelect ? null : chosenId}
      onSelect={(projectId) => {
        // Stored before the caller is told, so that a view opened by `onItemSelect` already finds
        // the new id. `getState()` in a handler subscribes to nothing.
        useUIStore.getState().setSettingsProjectsSelectedId(projectId)
        onItemSelect?.()
      }}
      empty={{
        icon: 'folders',
        title: t('settings.projects.sidebar.empty.title'),
        description: t('settings.projects.page.empty.noProjects'),
      }}
    />
  )
}
