/*
 * Offers to start work on a Linear issue and to change the project that its team works in. Both
 * controls use one project, resolved from the cached mapping of the workspace. Since
 * setTeamProject updates that same cache, choosing another project also redirects the work menu.
 * Without a project the menu still gets null, and the project select is left out.
 */
import type { LinearIssueSummary } from '../../contract/linear'
import { useI18n } from '../../i18n/i18n-provider'
import { explainFailure } from '../../sessions/describe-failure'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { toast } from '../../ui/toast'
import { WorkMenu } from '../actions/work-menu'
import { wishForIssue } from '../actions/worktree-wish'
import { linkLinearIssues } from '../attaching/link-items'
import { ProjectSelect } from '../board/project-select'
import { setTeamProject, useLinearMapping } from './linear-issues'

type LinearWorkProps = {
  issue: LinearIssueSummary
  /**
   * The issue summary has no workspace, so it is merged in when the issue is linked to a chat.
   */
  workspaceId: string
  /** Where agents work on issues of a team that has no project of its own. */
  usualProject: ProjectRecord | null
}

/** Hands an issue to an agent, in the project of its team. */
export function LinearWork({ issue, workspaceId, usualProject }: LinearWorkProps) {
  const { t } = useI18n()
  const { identifier, title, team } = issue
  const { value: mapping } = useLinearMapping({ workspaceId })
  // The team's own project wins over the workspace default: a team with null and a default of "/b"
  // gives "/b". While the mapping loads, this is undefined.
  const path = mapping?.teams.find(({ id }) => id === team.id)?.projectPath ?? mapping?.defaultProjectPath
  // A path whose project is not in the store ends at `usualProject` too.
  const project = useProjectsStore(({ projects }) => projects.find((each) => each.path === path)) ?? usualProject
  return (
    <div className="flex flex-wrap items-center gap-2">
      <WorkMenu
        project={project}
        wish={wishForIssue(identifier.toLowerCase(), title)}
        onLink={(chat) => linkLinearIssues(chat, [{ ...issue, workspaceId }])}
      />
      {project && (
        <ProjectSelect
          label={t('linear.teamProject', { team: team.name })}
          project={project}
          onChoose={(chosen) =>
            void setTeamProject(workspaceId, team.id, chosen.path).catch((error: unknown) => toast.error(explainFailure(error)))
          }
        />
      )}
    </div>
  )
}
