import type { LinearIssueSummary } from '../../contract/linear'
import { useI18n } from '../../i18n/i18n-provider'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { toast } from '../../ui/toast'
import { WorkMenu } from '../actions/work-menu'
import { wishForIssue } from '../actions/worktree-wish'
import { linkLinearIssues } from '../attaching/link-items'
import { ListAndItem } from '../board/list-and-item'
import { ProjectSelect } from '../board/project-select'
import { createListMemory } from '../browser/use-list-browser'
import { LinearHead } from './linear-head'
import { LinearIssueView } from './linear-issue-view'
import { setTeamProject, useLinearMapping } from './linear-issues'
import { describeIssue } from './linear-looks'
import { useLinearBrowser } from './use-linear-browser'

const memory = createListMemory<LinearIssueSummary>()

/** The issues of a workspace at Linear. `usualProject`: where agents work on those of a team that has no project of its own. */
export function LinearBoard({ usualProject }: { usualProject: ProjectRecord }) {
  const { t } = useI18n()
  const browser = useLinearBrowser(memory)
  const { highlighted, workspace, list } = browser
  const { value: mapping } = useLinearMapping(workspace && { workspaceId: workspace.id })
  const path = mapping?.teams.find(({ id }) => id === highlighted?.team.id)?.projectPath ?? mapping?.defaultProjectPath
  const project = useProjectsStore(({ projects }) => projects.find((each) => each.path === path)) ?? usualProject
  return (
    <ListAndItem
      browser={browser}
      describe={describeIssue}
      emptyText={t('references.picker.empty.issues')}
      head={<LinearHead browser={browser} />}
      backLabel={t('sourceBoard.allIssues')}
    >
      {highlighted && workspace && (
        <>
          <div className="flex flex-wrap items-center gap-2 px-4 pt-4">
            <WorkMenu
              project={project}
              wish={wishForIssue(highlighted.identifier.toLowerCase(), highlighted.title)}
              onLink={(chat) => linkLinearIssues(chat, workspace.id, [highlighted])}
            />
            <ProjectSelect
              label={t('linear.teamProject', { team: highlighted.team.name })}
              project={project}
              onChoose={(chosen) => void setTeamProject(workspace.id, highlighted.team.id, chosen.path).catch((error: Error) => toast.error(error.message))}
            />
          </div>
          <LinearIssueView key={`${workspace.id} ${highlighted.identifier}`} issue={highlighted} workspaceId={workspace.id} onOpen={(identifier) => void browser.openIssue(identifier)} onChanged={() => void list.reload()} />
        </>
      )}
    </ListAndItem>
  )
}

registerRuntimeReset('linear-status', () => memory.set({ query: '', chosen: null }))
