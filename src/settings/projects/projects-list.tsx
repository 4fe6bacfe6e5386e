import { useI18n } from '../../i18n/i18n-provider'
import { ProjectIcon } from '../../sessions/projects/project-icon'
import { projectDisplayName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useUIStore } from '../../shell/ui-store'
import { openAddProjectDialog } from '../../sidebar/projects/add-project-request'
import { mergeClassNames } from '../../ui/class-names'
import { IconButton } from '../../ui/icon-button'
import { ScrollableOverlay } from '../../ui/scrolling/scroll-area'

export function ProjectsList({ onItemSelect }: { onItemSelect?: () => void }) {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  const chosenId = useUIStore((state) => state.settingsProjectsSelectedId)
  // Where a choice leads on, nothing is chosen yet.
  const shownId = onItemSelect ? null : chosenId
  const choose = (projectId: string) => {
    useUIStore.getState().setSettingsProjectsSelectedId(projectId)
    onItemSelect?.()
  }
  return (
    <nav aria-label={t('settings.page.projects.title')} className="flex h-full flex-col">
      <div className="flex h-12 shrink-0 items-center justify-between ps-4 pe-2">
        <span className="text-ui font-semibold">{t('settings.page.projects.title')}</span>
        <IconButton icon="add" label={t('settings.projects.sidebar.actions.addProject')} onClick={() => openAddProjectDialog()} />
      </div>
      <ScrollableOverlay outerClassName="min-h-0 grow" className="px-2 pb-4">
        <ul>
          {projects.map((project) => (
            <li key={project.id}>
              <button
                type="button"
                title={project.path}
                aria-current={project.id === shownId ? 'page' : undefined}
                className={mergeClassNames(
                  'flex h-8 w-full items-center gap-2 rounded-md px-2 text-start text-ui text-muted-foreground pointer-coarse:h-touch',
                  'hover:bg-hover hover:text-foreground active:bg-active aria-[current]:bg-active aria-[current]:text-foreground',
                )}
                onClick={() => choose(project.id)}
              >
                <ProjectIcon project={project} />
                <bdi className="truncate">{project.label ?? projectDisplayName(project.path)}</bdi>
              </button>
            </li>
          ))}
        </ul>
      </ScrollableOverlay>
    </nav>
  )
}
