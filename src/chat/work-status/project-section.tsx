/*
 * Shows how the repository behind a directory stands: branch, pull request, changed files and the
 * actions of the project. The directory leads to the repository, the repository to the branch and
 * the git status, and the branch to its pull request. The status comes from the git store, which
 * is kept up to date while the section is mounted. The number of changed files is also kept in
 * browser storage, so that a later visit can start with it. Rows appear as their data comes in,
 * and care is taken that this moves the rest as little as possible.
 */
import { useEffect, useState } from 'react'
import type { ChangedLines, GitStatus } from '../../contract/git'
import type { PullStatus } from '../../contract/trackers'
import { fetchStatus, watchStatus } from '../../git/state/git-state'
import { type GitDirectoryState, useGitStore } from '../../git/state/git-store'
import { useProjectRepository } from '../../git/state/repository-place'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import type { Translate } from '../../i18n/translate'
import { relativePath } from '../../lib/paths'
import { readText, writeText } from '../../runtime/browser-storage'
import { getRuntimeKey } from '../../runtime/endpoint'
import { isInChatDirectory } from '../../sessions/directories/chat-directories'
import { projectDisplayLabel } from '../../sessions/lists/list-labels'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { lookOfPull, pullLabel, showPull, useBranchPull } from '../../shell/branch-pulls'
import { projectTools } from '../../shell/chat/work-status-parts'
import { hideFloatingWorkStatus } from '../../shell/work-status-view'
import { BranchIcon, describePull } from '../../kit/rows/branch-icon'
import { DiffCountsText } from '../../kit/diffs/diff-counts'
import type { DiffCounts } from '../../kit/diffs/tool-changes'
import { WorkStatusRow, WorkStatusSection, WorkStatusText } from '../../kit/panels/panel-parts'
import { ProjectActionRows } from './project-action-rows'
import { useRootBranch } from '../start/use-root-branch'
import { type SectionProps, useSurfaceOpener } from './section-props'

/** The project that the session works in, and how its repository stands. A chat without a project has none. */
export function ProjectSection({ directory }: Pick<SectionProps, 'directory'>) {
  const { t } = useI18n()
  const isChat = isInChatDirectory(directory)
  const projects = useProjectsStore((state) => state.projects)
  const worktrees = useSessionUiStore((state) => state.availableWorktreesByProject)
  const { repository, hasNoFiles } = useProjectRepository(directory, true)
  // Hooks can't be skipped, so a directory without files passes null to this one and those below
  // instead of its repository.
  const checkedOut = useRootBranch(hasNoFiles ? null : repository)
  // Git gives HEAD as the name when a commit is checked out without a branch. As null it yields no
  // branch row, and no pull request is looked up for it.
  const branch = checkedOut === 'HEAD' ? null : checkedOut
  const { status, changedLines } = useChanges(hasNoFiles ? null : repository)
  const pull = useBranchPull(hasNoFiles ? null : repository, branch)
  // Null, for a count that nobody knows yet, is kept apart from 0: only null reserves room below.
  const known = useChangedFiles(hasNoFiles ? null : repository, status)
  const changedFiles = known ?? 0
  const [keepsRoom, setKeepsRoom] = useState(false)
  // Set during render, so React renders again before anything is painted; the test of `keepsRoom`
  // ends that after one round. It stays set while the section is mounted. If the first count is 0,
  // the empty space therefore remains, and if it is 3, the row takes that space.
  if (branch && known === null && !keepsRoom) setKeepsRoom(true)
  const openGit = useSurfaceOpener('git')
  const openChanges = useSurfaceOpener('diff', 'working')
  const project = findProjectForDirectory(projects, worktrees, directory)?.project
  // Has to come after all the hooks above. A folder outside any project is still shown when it has
  // a branch.
  if (isChat || (!project && !branch)) return null

  const actionLabel = t('chat.workStatus.action.openGit')
  const countKey = byCount(changedFiles, 'chat.workStatus.git.changedFileSingle', 'chat.workStatus.git.changedFilePlural')
  // The actions need a project, the git rows don't, so a repository without a project gets the
  // latter alone.
  return (
    <WorkStatusSection
      title={t('chat.workStatus.section.project')}
      subject={projectDisplayLabel(project)}
      tools={<Tools directory={directory} />}
    >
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
      {pull && (
        <WorkStatusRow
          leading={<BranchIcon pull={pull} />}
          label={pull.title}
          value={<WorkStatusText tone="muted">{pullLabel(pull)}</WorkStatusText>}
          tooltip={`${pull.title} · ${describeState(pull, t)}`}
          onClick={() => {
            hideFloatingWorkStatus()
            showPull(repository, pull)
          }}
          actionLabel={`${describeState(pull, t)}. ${pull.title}`}
        />
      )}
      {repository !== directory && (
        <WorkStatusRow
          icon="folder"
          isMuted
          label={relativePath(repository, directory)}
          onClick={openGit}
          actionLabel={`${relativePath(repository, directory)}. ${actionLabel}`}
        />
      )}
      {changedFiles > 0 && (
        <WorkStatusRow
          icon="file-edit"
          label={t(countKey, { count: changedFiles })}
          value={changedLines && <DiffCountsText {...sumLines(changedLines)} />}
          onClick={openChanges}
          actionLabel={`${t(countKey, { count: changedFiles })}. ${t('chat.workStatus.action.openChanges')}`}
        />
      )}
      {/* The first count comes late, and sections below can be pressed. */}
      {keepsRoom && changedFiles === 0 && <div className="h-7" />}
      {project && <ProjectActionRows />}
    </WorkStatusSection>
  )
}

/** While its checks are what keeps a pull request, how many of them. */
function describeState(pull: PullStatus, t: Translate): string {
  // A pull request without checks counts as 0 failed and 0 pending, which leads to the general
  // description below.
  const { failure: failed = 0, pending = 0 } = pull.checks ?? {}
  // The label key tells whether checks are what matters now. For a pull request in another state
  // the counts are left out, even if some checks have failed.
  const isAboutChecks = /checks(Failing|Running)$/.test(lookOfPull(pull).labelKey)
  if (!isAboutChecks || failed + pending === 0) return describePull(pull, t)
  // Two failed and one pending give 'failedAndPending', two failed alone 'failed', three pending
  // alone 'pending'. Both numbers go to the translation in each case.
  const key = failed > 0 && pending > 0 ? 'failedAndPending' : failed > 0 ? 'failed' : 'pending'
  return `${pullLabel(pull)} ${t(`chat.workStatus.pull.${key}`, { failed, pending })}`
}

/**
 * The tools come from a registry and are drawn in its order. `part` is renamed because JSX takes
 * only a capitalised name for a component.
 */
function Tools({ directory }: Pick<SectionProps, 'directory'>) {
  return projectTools.useEntries().map(({ id, part: Tool }) => <Tool key={id} directory={directory} />)
}

/**
 * One shared object, so that callers get the same reference at each render while there is no
 * state.
 */
const unknown: GitDirectoryState = {}

/** The changed files with their lines, as the git panel has them while it is open. */
function useChanges(repository: string | null): GitDirectoryState {
  // The watch, with its wish for line counts, is in place before the first read. Another read
  // follows whenever the window gets the focus, since files may have changed in other programs.
  // The cleanup ends both for the old repository before the next one is watched.
  useEffect(() => {
    if (!repository) return
    const read = () => void fetchStatus(repository)
    const forget = watchStatus(repository, { showsLines: true })
    read()
    window.addEventListener('focus', read)
    return () => {
      forget()
      window.removeEventListener('focus', read)
    }
  }, [repository])
  return useGitStore((state) => (repository ? state.directories.get(repository) : undefined)) ?? unknown
}

/**
 * How many files differ. Until git has answered as many as last time, so that the sections below stay where they are. Null where
 * nobody has asked before.
 */
function useChangedFiles(repository: string | null, status: GitStatus | undefined): number | null {
  const count = status?.files.length
  // The runtime is part of the key, so the same path on two runtimes has two counts. JSON keeps
  // the two parts distinct, whatever characters they contain.
  const key = `morvalen.changedFiles.${JSON.stringify([getRuntimeKey(), repository])}`
  // Only an answer from git is stored, 0 included; while it is awaited the earlier number stays.
  useEffect(() => {
    if (count !== undefined) writeText(key, String(count))
  }, [key, count])
  const last = readText(key)
  // With 7 in storage this gives 7 until git answers 4, then 4. `??` rather than `||` lets a true
  // 0 replace the 7.
  return count ?? (last === null ? null : Number(last))
}

function sumLines({ staged, working }: ChangedLines): DiffCounts {
  // A file with both staged and further changes is in both groups, and both count: 3 added and 1
  // removed when staged, plus 2 added since, make 5 added and 1 removed.
  const files = [...Object.values(staged), ...Object.values(working)]
  return files.reduce((sum, { insertions, deletions }) => ({ added: sum.added + insertions, removed: sum.removed + deletions }), {
    added: 0,
    removed: 0,
  })
}

/** How many commits the branch and its counterpart on the remote have that the other one lacks. */
function Distance({ ahead, behind }: Pick<GitStatus, 'ahead' | 'behind'>) {
  const { t } = useI18n()
  // Level with the remote there is nothing to tell, and no empty image is left for screen readers.
  if (ahead + behind === 0) return null
  // The role and label make a screen reader say the sentence instead of the arrows. A side that is
  // 0 is left out: 2 ahead and 0 behind shows ↑2 alone.
  return (
    <span role="img" aria-label={t('chat.workStatus.git.distance', { ahead, behind })} className="text-muted-foreground">
      {ahead > 0 && `↑${ahead}`} {behind > 0 && `↓${behind}`}
    </span>
  )
}
