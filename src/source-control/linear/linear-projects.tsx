/*
 * Lets the user set the project for each team of a Linear workspace, and a usual one for teams
 * without their own. LinearProjects reads the mapping from the shared cache and draws one
 * ProjectRow for the default and one per team. A choice goes through setTeamProject to the server,
 * whose answer replaces the cached mapping, and the rows redraw from that. They keep no copy of
 * the chosen path.
 */
import { useId } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import { SettingsCardRow } from '../../kit/settings/settings-card'
import { explainFailure } from '../../sessions/describe-failure'
import { projectName } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { FailureLine } from '../../ui/load-failure'
import { Select, SelectContent, SelectItem, SelectTrigger, SelectValue } from '../../ui/popups/select'
import { toast } from '../../ui/toast'
import { setTeamProject, useLinearMapping } from './linear-issues'

/** In which projects agents work on the issues of a workspace. */
export function LinearProjects({ workspaceId }: { workspaceId: string }) {
  const { t } = useI18n()
  // A failure shows only while there is no mapping. Once one is loaded, the rows stay even if
  // `failure` is set as well.
  const { value: mapping, failure, reload } = useLinearMapping({ workspaceId })
  if (!mapping)
    return failure ? (
      <FailureLine className="px-3.5 py-2.5" onTryAgain={reload}>
        {failure}
      </FailureLine>
    ) : null
  return (
    <>
      <ProjectRow
        label={t('linear.projects.usual')}
        description={t('linear.projects.usualHint')}
        none={t('linear.projects.none')}
        path={mapping.defaultProjectPath}
        onChoose={(path) => setTeamProject(workspaceId, undefined, path)}
      />
      {mapping.teams.map(({ id, key, name, projectPath }) => (
        <ProjectRow
          key={id}
          label={`${key} · ${name}`}
          none={t('linear.projects.asUsual')}
          path={projectPath}
          onChoose={(path) => setTeamProject(workspaceId, id, path)}
        />
      ))}
    </>
  )
}

type ProjectRowProps = {
  label: string
  description?: string
  /**
   * Label of the empty choice. For a team it means following the usual project, for the first row
   * having none.
   */
  none: string
  /**
   * Null when nothing is set. The select works with strings, so null becomes '' on the way in and
   * '' becomes null on the way out.
   */
  path: string | null
  onChoose(path: string | null): Promise<void>
}

function ProjectRow({ label, description, none, path, onChoose }: ProjectRowProps) {
  const id = useId()
  const projects = useProjectsStore((state) => state.projects)
  // When `path` matches no project, it gets an option of its own with the bare path as label.
  // Without that option the trigger would find no label to show.
  const known = projects.find((project) => project.path === path)
  // A project that was removed here stays until another one is chosen.
  const options = [
    { value: '', label: none },
    ...(path && !known ? [{ value: path, label: path }] : []),
    ...projects.map((project) => ({ value: project.path, label: projectName(project) })),
  ]
  // The select is controlled by `path`, so a choice that fails leaves the old project showing, and
  // a toast tells why.
  const choose = (next: string) => void onChoose(next || null).catch((error: unknown) => toast.error(explainFailure(error)))
  return (
    <SettingsCardRow labelId={id} label={<bdi>{label}</bdi>} description={description}>
      <Select value={path ?? ''} onValueChange={(next) => choose(next as string)}>
        <SelectTrigger aria-labelledby={id} className="max-w-56">
          <SelectValue>{options.find(({ value }) => value === (path ?? ''))?.label}</SelectValue>
        </SelectTrigger>
        <SelectContent>
          {options.map((option) => (
            <SelectItem key={option.value} value={option.value}>
              {option.label}
            </SelectItem>
          ))}
        </SelectContent>
      </Select>
    </SettingsCardRow>
  )
}
