import { useI18n } from '../../../i18n/i18n-provider'
import { ProjectIcon } from '../../../sessions/projects/project-icon'
import { projectName, type ProjectRecord } from '../../../sessions/projects/project-records'
import { useProjectsStore } from '../../../sessions/projects/projects-store'
import { mergeClassNames } from '../../../ui/class-names'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../../ui/popups/select'
import { chooseSettingsProject, useSettingsProject } from './settings-directory'

/** Of which project the page shows the configuration. With only one there is nothing to choose. */
export function SettingsProjectSelector({ className }: { className?: string }) {
  const { t } = useI18n()
  const projects = useProjectsStore((state) => state.projects)
  const shown = useSettingsProject()
  if (!shown || projects.length < 2) return null
  return (
    <Select value={shown.id} onValueChange={(id) => chooseSettingsProject(id)}>
      <SelectTrigger aria-label={t('settings.shared.projectSelector.switchProjectAria')} className={mergeClassNames('w-full', className)}>
        <SelectValue>
          <ProjectName project={shown} />
        </SelectValue>
      </SelectTrigger>
      <SelectContent>
        {projects.map((project) => (
          <SelectItem key={project.id} value={project.id}>
            <ProjectName project={project} />
          </SelectItem>
        ))}
      </SelectContent>
    </Select>
  )
}

function ProjectName({ project }: { project: ProjectRecord }) {
  return (
    <span className="flex min-w-0 items-center gap-2">
      <ProjectIcon project={project} />
      <bdi className="truncate">{projectName(project)}</bdi>
    </span>
  )
}
