import type { LinearIssueSummary } from '../../contract/linear'
import { useI18n } from '../../i18n/i18n-provider'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import type { ProjectRecord } from '../../sessions/projects/project-records'
import { WorkMenu } from '../actions/work-menu'
import { wishForIssue } from '../actions/worktree-wish'
import { linkLinearIssues } from '../attaching/link-items'
import { ListAndItem } from '../board/list-and-item'
import { createListMemory } from '../browser/use-list-browser'
import { LinearHead } from './linear-head'
import { LinearIssueView } from './linear-issue-view'
import { describeIssue } from './linear-looks'
import { useLinearBrowser } from './use-linear-browser'

const memory = createListMemory<LinearIssueSummary>()

/** The issues of a workspace at Linear. `project`: where agents work on them. */
export function LinearBoard({ project }: { project: ProjectRecord }) {
  const { t } = useI18n()
  const browser = useLinearBrowser(memory)
  const { highlighted, workspace, list } = browser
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
          <div className="px-4 pt-4">
            <WorkMenu
              project={project}
              wish={wishForIssue(highlighted.identifier.toLowerCase(), highlighted.title)}
              onLink={(chat) => linkLinearIssues(chat, workspace.id, [highlighted])}
            />
          </div>
          <LinearIssueView key={`${workspace.id} ${highlighted.identifier}`} issue={highlighted} workspaceId={workspace.id} onChanged={() => void list.reload()} />
        </>
      )}
    </ListAndItem>
  )
}

registerRuntimeReset('linear-status', () => memory.set({ query: '', chosen: null }))
