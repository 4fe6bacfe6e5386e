import type { GitStatus } from '../../contract/git'
import { useGitStore } from '../../git/state/git-store'
import { useDirectoryBranch } from '../../git/state/use-branches'
import { useI18n } from '../../i18n/i18n-provider'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { contextPanelDirectoryKey } from '../../shell/context-panel/context-panel'
import { useRailFacts } from '../../shell/context-panel/rail-facts-store'
import { WorkStatusRow, WorkStatusSection, WorkStatusText } from './panel-parts'
import { ProjectActionRows } from './project-action-rows'
import { type SectionProps, useSurfaceOpener } from './section-props'

/** The project that the session works in, and how its repository stands. A chat without a project has none. */
export function ProjectSection({ directory }: Pick<SectionProps, 'directory'>) {
  const { t } = useI18n()
  const isChat = isInChatDirectory(directory)
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  const branch = useDirectoryBranch(isChat ? null : directory)
  const status = useGitStore((state) => state.directories.get(directory)?.status)
  const changedFiles = useRailFacts((state) => state.changedFiles[contextPanelDirectoryKey(directory)] ?? 0)
  const openGit = useSurfaceOpener('git')
  const project = findProjectForDirectory(projects, worktrees, directory)?.project
  if (isChat || (!project && !branch)) return null

  const actionLabel = t('chat.workStatus.action.openGit')
  const countKey = changedFiles === 1 ? 'chat.workStatus.git.changedFileSingle' : 'chat.workStatus.git.changedFilePlural'
  return (
    <WorkStatusSection title={t('chat.workStatus.section.project')} subject={projectDisplayLabel(project)}>
      {status?.attentionReason && (
        <WorkStatusRow
          icon="alert"
          iconTone="warning"
          label={<WorkStatusText tone="warning">{t(`chat.workStatus.attention.${status.attentionReason}`)}</WorkStatusText>}
          onClick={openGit}
          actionLabel={`${t(`chat.workStatus.attention.${status.attentionReason}`)}. ${actionLabel}`}
        />
      )}
      {branch && (
        <WorkStatusRow
          icon="git-branch"
          label={branch}
          value={status && <Distance {...status} />}
          tooltip={branch}
          onClick={openGit}
          actionLabel={`${branch}. ${actionLabel}`}
        />
      )}
      {changedFiles > 0 && (
        <WorkStatusRow
          icon="file-edit"
          label={t(countKey, { count: changedFiles })}
          onClick={openGit}
          actionLabel={`${t(countKey, { count: changedFiles })}. ${actionLabel}`}
        />
      )}
      {project && <ProjectActionRows />}
    </WorkStatusSection>
  )
}

/** How many commits the branch and its counterpart on the remote have that the other one lacks. */
function Distance({ ahead, behind }: Pick<GitStatus, 'ahead' | 'behind'>) {
  const { t } = useI18n()
  if (ahead + behind === 0) return null
  return (
    <span role="img" aria-label={t('chat.workStatus.git.distance', { ahead, behind })} className="text-muted-foreground">
      {ahead > 0 && `↑${ahead}`} {behind > 0 && `↓${behind}`}
    </span>
  )
}
