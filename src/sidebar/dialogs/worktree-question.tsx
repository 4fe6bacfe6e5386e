/*
 * Asks about the removal of a worktree and shows what would be lost with it. The git status is
 * read on mount, and until it arrives the answers are marked as checking. Status, ticked options,
 * the branch's pull request and running sessions together yield the warnings, which change as the
 * user ticks. Confirming starts the removal in the background and closes the question without
 * waiting for it.
 */
import { useEffect, useState } from 'react'
import type { IgnoredFiles } from '../../contract/git'
import { getWorktreeStatus, type WorktreeGitStatus } from '../../git/worktrees/remove-worktree'
import { formatList } from '../../i18n/format-list'
import { useI18n } from '../../i18n/i18n-provider'
import { byCount } from '../../i18n/plural-forms'
import { formatPathForDisplay } from '../../lib/paths'
import { useDirectoryStore } from '../../sessions/directories/directory-store'
import type { WorktreeMetadata } from '../../sessions/worktrees/worktree-records'
import { useBranchPull } from '../../shell/branch-pulls'
import { useSessionStatusStore } from '../../sync/activity/session-status-store'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import { Answers, Option } from './dialog-parts'
import { QuestionFrame, SessionList, type QuestionProps } from './question-frame'
import { dismissQuestion } from './question-store'
import { findOwnRemoteBranch, listRemovalWarnings, removeWorktreeInBackground } from './worktree-removal'

const texts = 'sessions.sidebar.sessionDialogs'

export function WorktreeQuestion({ question, isOpen }: QuestionProps<'worktree'>) {
  const { t } = useI18n()
  const { sessions, worktree } = question
  const home = useDirectoryStore((state) => state.homeDirectory)
  const status = useWorktreeStatus(worktree)
  // The server deletes the branch that is checked out by now, whichever the sidebar last heard of.
  const branch = status ? status.branch : worktree.branch
  const [wantsBranchDeleted, setWantsBranchDeleted] = useState(false)
  // The option can be ticked before the status is there, from the branch that the sidebar knew. If
  // the status then says that no branch is checked out, the tick remains in the state but counts
  // for nothing.
  const deleteLocalBranch = wantsBranchDeleted && Boolean(branch)
  // Not offered before the status is read, since the remote branch is derived from it.
  const remoteBranch = status ? findOwnRemoteBranch(status) : undefined
  const [wantsRemoteDeleted, setWantsRemoteDeleted] = useState(false)
  const deletedOnRemote = wantsRemoteDeleted ? remoteBranch : undefined
  const pull = useBranchPull(worktree.path, branch || null)
  // An open pull request, or one closed without merging, gives no commit here, so it can't stand
  // in for commits that would be lost.
  const mergedCommit = pull?.state === 'merged' ? pull.headSha : undefined
  // Looks at all sessions of the worktree, also those that the list below leaves out. The selector
  // yields a boolean, so the dialog renders again when the answer flips, not on each change of the
  // set.
  const isAtWork = useSessionStatusStore(({ activeSessionIds }) => sessions.some(({ id }) => activeSessionIds.has(id)))

  const confirm = () => {
    // A status that couldn't be read is null and becomes `{}`, so `state` is null and
    // `waitingPick` undefined.
    const { state = null, waitingPick } = status ?? {}
    // A confirmation that comes when the question is no longer open starts no removal.
    if (isOpen)
      void removeWorktreeInBackground(question, { deleteLocalBranch, deletedOnRemote, state, pickDirectory: waitingPick?.directory })
    dismissQuestion()
  }
  // What worked for another session goes with that, and stands in no list by itself.
  const ids = new Set(sessions.map(({ id }) => id))
  // A session whose parent works elsewhere is still listed, because that parent is not in `ids`.
  // With sessions A, B under A, and C under an absent D, the list holds A and C, and `count` is 2.
  const named = sessions.filter(({ parentID }) => !parentID || !ids.has(parentID))
  const count = named.length
  const title = t(`${texts}.actions.deleteWorktree`)
  // Zero has a text of its own, `descriptionNoLinked`. Other counts leave the choice between One
  // and Many to byCount.
  const linked = count === 0 ? 'No' : byCount(count, 'One', 'Many')
  // Nothing is shown without a branch. The remote option does not depend on the local one: either
  // can be ticked alone.
  const branchOptions = branch && (
    <div className="flex flex-col gap-2">
      <Option label={t(`${texts}.actions.deleteLocalBranch`)} checked={wantsBranchDeleted} onChange={setWantsBranchDeleted} />
      {remoteBranch && (
        <Option
          label={t(`${texts}.actions.deleteRemoteBranch`, { branch: remoteBranch })}
          checked={wantsRemoteDeleted}
          onChange={setWantsRemoteDeleted}
        />
      )}
    </div>
  )
  return (
    <QuestionFrame
      question={question}
      isOpen={isOpen}
      title={title}
      description={t(`sessions.sidebar.dialogs.worktreeDelete.description${linked}Linked`, { count })}
      answers={<Answers action={title} isDestructive isChecking={status === undefined} onConfirm={confirm} onCancel={dismissQuestion} />}
    >
      <div className="flex flex-col gap-1 rounded-lg border p-3">
        <p className="flex items-center gap-2 font-medium">
          <Icon name="git-branch" />
          <bdi className="min-w-0 wrap-anywhere">{branch || worktree.label || t(`${texts}.worktree.label`)}</bdi>
        </p>
        <p className="font-mono text-meta break-all text-muted-foreground">
          <bdi>{formatPathForDisplay(worktree.path, home)}</bdi>
        </p>
        <div role="status" className="mt-1 flex flex-col gap-1">
          {/* The good news takes the line of the bad one, so that the buttons stay where they are. */}
          {(status === undefined || status?.isDirty === false) && (
            <p className="flex items-center gap-2 text-muted-foreground">
              {status ? <Icon name="check" /> : <Spinner />}
              {t(`${texts}.worktree.${status ? 'clean' : 'checking'}`)}
            </p>
          )}
          {status !== undefined &&
            listRemovalWarnings(status, { deleteLocalBranch, deletedOnRemote, mergedCommit, isAtWork }).map((warning) => (
              <p key={warning} className="flex gap-2 text-warning">
                <Icon name="alert" className="mt-0.5" />
                <span className="min-w-0">
                  {t(`${texts}.worktree.${warning}Warning`, {
                    commands: formatList(status?.commands ?? []),
                    branch: status?.waitingPick?.targetBranch ?? '',
                  })}
                  {warning === 'ignored' && status && <IgnoredPaths {...status.ignored} />}
                </span>
              </p>
            ))}
        </div>
      </div>
      {count > 0 && (
        <div className="flex flex-col gap-1.5">
          <h3 className="text-meta font-medium text-muted-foreground">
            {t(`${texts}.linkedSession${byCount(count, 'Single', 'Plural')}`, { count })}
          </h3>
          <SessionList sessions={named} />
        </div>
      )}
      {branchOptions}
    </QuestionFrame>
  )
}

/**
 * `count` is the total, and `paths` may hold fewer. With 12 ignored files and 5 paths, the line
 * ends with 7 more. Paths are kept left to right, also in a right-to-left language.
 */
function IgnoredPaths({ paths, count }: IgnoredFiles) {
  const { t } = useI18n()
  return (
    <span className="block text-meta wrap-anywhere text-muted-foreground">
      <span dir="ltr" className="font-mono">
        {paths.join(', ')}
      </span>
      {count > paths.length && ` ${t('sessions.sidebar.dialogs.sessionList.more', { count: count - paths.length })}`}
    </span>
  )
}

/** Undefined while it is read, null when it can't be. */
function useWorktreeStatus({ path }: WorktreeMetadata): WorktreeGitStatus | null | undefined {
  // Without an initial value the state is undefined, which the dialog shows as still checking.
  const [status, setStatus] = useState<WorktreeGitStatus | null>()
  useEffect(() => {
    // A failure ends up as null instead of staying undefined, or the dialog would go on checking
    // forever.
    getWorktreeStatus(path).then(setStatus, () => setStatus(null))
  }, [path])
  return status
}
