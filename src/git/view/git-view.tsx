/*
 * Shows the state of the repository in a folder: its changes, the field for a commit, its recent
 * history, and notices about what needs attention. Repository reads the status and first rules out
 * the cases in which there is nothing to show, each with a placeholder of its own. A folder
 * without a usable repository goes to RepositoryDiscovery, which calls back with one found inside,
 * and GitView then starts again for that one. The name of the open dialog and the viewed file are
 * kept here, because header, notices and list all set them.
 */
import { useCallback, useEffect, useRef, useState } from 'react'
import type { GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { isPathWithin } from '../../lib/paths'
import { useChatsRoot } from '../../sessions/chat-scope'
import { useChatDirectory } from '../../sessions/directories/chat-directory'
import { findBootstrap, useWorktreeBootstrapStore } from '../../sessions/worktrees/worktree-bootstrap'
import type { SurfacePlace } from '../../shell/context-panel/context-surface-views'
import { useHasLasted } from '../../ui/has-lasted'
import { Button } from '../../ui/button'
import { keepWriterInPanel } from '../../ui/keep-focus'
import { lateView } from '../../ui/late-view'
import { TryAgainButton } from '../../ui/load-failure'
import { PanelNotice } from '../../ui/panel-notice'
import { Placeholder } from '../../ui/placeholder'
import { editChangedFile } from '../changes/change-files'
import { ChangesList } from '../changes/changes-list'
import type { ViewedFile } from '../changes/changes-rows'
import { CommitComposer } from '../changes/commit-composer'
import { CommitFailure } from '../changes/commit-failure'
import { endMessageOfCommit, forgetSettledFailure } from '../changes/commit-staged'
import { UnsavedFilesNotice } from '../changes/unsaved-files-notice'
import { changeCommitWork, commitKey, dropOutdatedMessage, useCommitWork } from '../changes/commit-store'
import { InProgressOperationBanner } from '../merging/in-progress-operation-banner'
import { MissingPartsNotice } from '../network/missing-parts-notice'
import { WithheldNotice } from '../worktrees/withheld-notice'
import { TransferNotice } from '../network/transfer-notice'
import { CleanTreeEmptyState } from '../stashes/clean-tree-empty-state'
import { WaitingStashNotice } from '../stashes/waiting-stash-notice'
import { fetchStatus } from '../state/git-state'
import { UpstreamChip } from '../sync/upstream-chip'
import { GitDialogs, GitHeader, type GitDialogName } from './git-header'
import { fileDiffDialogs } from './file-diff-dialogs'
import { RepositoryDiscovery } from './repository-discovery'
import { UnreadableRepository } from './unreadable-repository'
import { useRepository } from './use-repository'

const RecentHistory = lateView(() => import('./recent-history').then((module) => module.RecentHistory))

type GitViewProps = Pick<SurfacePlace, 'directory' | 'visible'>

/** The repository that a folder lies in. Nothing that was begun in one folder goes on in another. */
export function GitView({ directory, visible }: GitViewProps) {
  // The key makes React throw away the component with its state when the folder changes, so an
  // open dialog or a viewed file can't be carried over to another repository.
  return <Repository key={directory} directory={directory} visible={visible} />
}

/**
 * Hooks come first, then the early returns, then the panel itself. A new hook belongs above the
 * first return, because React needs the same hooks in the same order on each render.
 */
function Repository({ directory, visible }: GitViewProps) {
  const { t } = useI18n()
  const chatsRoot = useChatsRoot()
  // A chat outside all projects has a folder of its own, which nobody sees.
  const isOfChat = isPathWithin(directory, chatsRoot)
  const isBeingMade = useWorktreeBootstrapStore(({ entries }) => findBootstrap(entries, directory)?.status === 'pending')
  // The second argument is false for a hidden panel, and also for a worktree still being made and
  // for a chat's own folder. Those last two get a placeholder below that needs no status.
  const { isGitRepo, isBare, status, statusError, changedLines, isUpToDate, isSilent, askAgain } = useRepository(
    directory,
    visible && !isBeingMade && !isOfChat,
  )
  // One name for the whole panel, so two of these dialogs are never asked for at once. Null means
  // that none is open.
  const [dialog, setDialog] = useState<GitDialogName | null>(null)
  const { amended, success, failure } = useCommitWork(directory)
  const isAmending = amended !== null
  const commit = status?.commit
  // `void` makes the effect return undefined; React would take any other result for a cleanup
  // function. It runs when a commit is first known and whenever it differs from the last one, and
  // is skipped in a repository without commits.
  useEffect(() => void (commit && endMessageOfCommit(directory)), [directory, commit])
  const changed = status?.files
  // An empty list is truthy, so this also runs when the last change has gone. It is skipped only
  // while there is no status.
  useEffect(() => void (changed && forgetSettledFailure(directory, changed)), [directory, changed])
  // Depends on the whole status, unlike the two effects above, and so runs for each new status
  // object.
  useEffect(() => void (status && dropOutdatedMessage(commitKey(directory), status)), [directory, status])
  // Shared by the list of changes and the composer: the composer gets it as its field, and the
  // list can reach that field through it.
  const messageField = useRef<HTMLTextAreaElement>(null)
  const [viewed, setViewed] = useState<ViewedFile | null>(null)
  // Dialogs are registered from elsewhere. As long as there is none, viewing a file sets `viewed`
  // but draws nothing.
  const diffDialogs = fileDiffDialogs.useEntries()
  const panelDirectory = useChatDirectory() ?? directory
  // A conflict is there to be solved.
  const view = useCallback(
    (file: ViewedFile) => {
      if (file.group === 'conflicts') void editChangedFile(directory, panelDirectory, { path: file.path })
      else setViewed(file)
    },
    [directory, panelDirectory],
  )

  if (!directory)
    return (
      <Placeholder icon="folder" title={t('contextPanel.noProject')}>
        {t('gitView.empty.selectSessionOrDirectory')}
      </Placeholder>
    )
  if (isOfChat)
    return (
      <Placeholder icon="git-branch" title={t('gitView.empty.notGitRepository')}>
        {t('gitView.empty.chat')}
      </Placeholder>
    )
  if (isBeingMade)
    return (
      <Placeholder title={t('gitView.empty.worktreeSetupInProgress')} isBusy>
        {t('gitView.empty.worktreeSetupDescription')}
      </Placeholder>
    )
  // Compared with false on purpose: undefined means that nobody knows yet, and must go on to the
  // loading state below. A bare repository has no working tree to show, so it is treated like a
  // folder without one.
  if (isGitRepo === false || isBare) {
    return (
      <RepositoryDiscovery directory={directory} visible={visible}>
        {(repository) => <GitView directory={repository} visible={visible} />}
      </RepositoryDiscovery>
    )
  }
  // These three returns apply only without a status. An error goes before silence, and silence
  // before loading. Once a status is there, the same error or silence becomes a notice above the
  // old content and doesn't replace it.
  if (!status && statusError) return <UnreadableRepository directory={directory} failure={statusError} />
  if (!status && isSilent) {
    return (
      <Placeholder isFailure title={t('gitView.silent.title')} action={<TryAgainButton onClick={askAgain} />}>
        {t('gitView.silent.description')}
      </Placeholder>
    )
  }
  if (!status) return <LoadingRepository />
  // Amending allows a commit in a clean tree, where `canCommit` says no, for example to change
  // just the message. During a rebase it doesn't, as `attentionReason` is then set.
  const canWriteCommit = canCommit(status) || (isAmending && !status.attentionReason)
  // The list of changes and the empty state exclude each other, but both can be absent: in a merge
  // that changes no file, `isClean` is true and `attentionReason` is 'merge', so only the composer
  // is drawn. The last branch repeats a failure that the composer can no longer show once it has
  // gone.
  return (
    // In a window that a keyboard leaves low it scrolls as a whole.
    <div
      tabIndex={-1}
      className="flex h-full min-h-0 flex-col overflow-x-hidden overflow-y-auto outline-none"
      onMouseDown={keepWriterInPanel}
    >
      <GitHeader directory={directory} onOpen={setDialog} />
      <div className="@container shrink-0">
        <UpstreamChip directory={directory} isAlone onUpdate={() => setDialog('update-from-original')} />
      </div>
      <GitDialogs directory={directory} name={dialog} onClose={() => setDialog(null)} />
      <TransferNotice directory={directory} visible={visible} onConfigure={() => setDialog('remotes')} />
      <WithheldNotice directory={directory} status={status} />
      <MissingPartsNotice directory={directory} status={status} />
      <InProgressOperationBanner directory={directory} />
      {status.waitingPick && (
        <PanelNotice
          role="status"
          tone="warning"
          actions={
            <Button size="xs" onClick={() => setDialog('integrate')}>
              {t('gitView.integrate.show')}
            </Button>
          }
        >
          {t('gitView.integrate.waiting', { branch: status.waitingPick.targetBranch })}
        </PanelNotice>
      )}
      <WaitingStashNotice directory={directory} status={status} />
      <UnsavedFilesNotice directory={directory} />
      {statusError && (
        <PanelNotice role="alert" tone="warning" actions={<TryAgainButton size="xs" onClick={() => fetchStatus(directory)} />}>
          {t('gitView.failed.outdated')} {statusError}
        </PanelNotice>
      )}
      {isSilent && (
        <PanelNotice
          role="status"
          tone="warning"
          title={t('gitView.silent.title')}
          actions={<TryAgainButton size="xs" onClick={askAgain} />}
        >
          {t('gitView.silent.outdated')}
        </PanelNotice>
      )}
      {!status.isClean && (
        <ChangesList
          directory={directory}
          files={status.files}
          changedLines={changedLines}
          messageField={messageField}
          onView={view}
          isVisible={visible}
        />
      )}
      {/* A merge may change no file, and still has to be committed. */}
      {status.isClean && !status.attentionReason && !statusError && (
        // Whoever comes back may have changed files elsewhere. It keeps its room, so that nothing below it moves.
        <div className={`flex min-h-40 shrink-0 ${visible && !isUpToDate ? 'invisible' : ''}`}>
          <CleanTreeEmptyState
            hasCommits={status.commit !== null}
            stashCount={status.stashCount}
            onOpenStashes={status.stashCount ? () => setDialog('stashes') : undefined}
          />
        </div>
      )}
      {canWriteCommit && <CommitComposer directory={directory} status={status} field={messageField} isVisible={visible} />}
      {/* Another window may have committed the same files in that moment. */}
      {!canWriteCommit && failure?.code === 'changed' && (
        <div className="m-2.5 mt-1">
          <CommitFailure
            directory={directory}
            failure={failure}
            onDismiss={() => changeCommitWork(commitKey(directory), { failure: null })}
          />
        </div>
      )}
      {/* Who sees the history sees the commit in it. */}
      <p aria-live="polite" className="sr-only">
        {success}
      </p>
      <RecentHistory directory={directory} refs={status.refs} />
      {viewed &&
        diffDialogs.map(({ id, part: FileDiffDialog }) => (
          <FileDiffDialog
            key={id}
            directory={directory}
            status={status}
            changedLines={changedLines}
            viewed={viewed}
            onView={setViewed}
            onClose={() => setViewed(null)}
          />
        ))}
    </div>
  )
}

/** In milliseconds. Most repositories are read in a moment. */
const usualReadingTime = 5_000

/**
 * Until `usualReadingTime` has passed there is a single line that says the repository is being
 * checked. After that this text moves up into the title, and the line below it speaks of a large
 * repository.
 */
function LoadingRepository() {
  const { t } = useI18n()
  const isLarge = useHasLasted(usualReadingTime)
  return (
    <Placeholder isBusy title={isLarge && t('gitView.loading.checkingRepository')}>
      {t(isLarge ? 'gitView.loading.largeRepository' : 'gitView.loading.checkingRepository')}
    </Placeholder>
  )
}

/** Steps of a rebase, cherry-pick or revert are committed by going on with it. */
function canCommit({ isClean, attentionReason }: GitStatus): boolean {
  // A merge counts even when the tree is clean. Otherwise there must be changes, and either
  // nothing going on or a bisect: changed files during a bisect give true, changed files during a
  // rebase give false, and a clean tree without a merge gives false.
  return attentionReason === 'merge' || (!isClean && (attentionReason === undefined || attentionReason === 'bisect'))
}
