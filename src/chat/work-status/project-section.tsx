import { useDirectoryBranch } from '../../git/use-git-state'
import { useI18n } from '../../i18n/i18n-provider'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { contextPanelDirectoryKey } from '../../shell/context-panel/context-panel'
import { useRailFacts } from '../../shell/context-panel/rail-facts-store'
import { WorkStatusRow, WorkStatusSection } from './panel-parts'
import { type SectionProps, useSurfaceOpener } from './section-props'

/** The project that the session works in, and how its repository stands. A chat without a project has none. */
export function ProjectSection({ directory }: SectionProps) {
  const { t } = useI18n()
  const isChat = isInChatDirectory(directory)
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  const branch = useDirectoryBranch(isChat ? null : directory)
  const changedFiles = useRailFacts((state) => state.changedFiles[contextPanelDirectoryKey(directory)] ?? 0)
  const openGit = useSurfaceOpener('git')
  const project = findProjectForDirectory(projects, worktrees, directory)?.project
  if (isChat || (!project && !branch)) return null

  const actionLabel = t('chat.workStatus.action.openGit')
  const countKey = changedFiles === 1 ? 'chat.workStatus.git.changedFileSingle' : 'chat.workStatus.git.changedFilePlural'
  return (
    <WorkStatusSection title={t('chat.workStatus.section.project')} subject={projectDisplayLabel(project)}>
      {branch && (
        <WorkStatusRow icon="git-branch" label={branch} tooltip={branch} onClick={openGit} actionLabel={`${branch}. ${actionLabel}`} />
      )}
      {changedFiles > 0 && (
        <WorkStatusRow
          icon="file-edit"
          label={t(countKey, { count: changedFiles })}
          onClick={openGit}
          actionLabel={`${t(countKey, { count: changedFiles })}. ${actionLabel}`}
        />
      )}
    </WorkStatusSection>
  )
}
