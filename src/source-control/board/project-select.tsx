import { projectName, type ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'

type ProjectSelectProps = { label: string; project: ProjectRecord; onChoose(project: ProjectRecord): void }

/** Nothing where there is no choice. */
export function ProjectSelect({ label, project, onChoose }: ProjectSelectProps) {
  const projects = useProjectsStore((state) => state.projects)
  if (projects.length < 2) return null
  return (
    <Select value={project.id} onValueChange={(id) => onChoose(projects.find((each) => each.id === id)!)}>
      <SelectTrigger aria-label={label} className="max-w-56"><SelectValue>{projectName(project)}</SelectValue></SelectTrigger>
      <SelectContent>{projects.map((each) => <SelectItem key={each.id} value={each.id}>{projectName(each)}</SelectItem>)}</SelectContent>
    </Select>
  )
}
