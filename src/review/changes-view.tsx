import { type MouseEvent, useEffect, useMemo, useRef, useState } from 'react'
import { useProjectRepository, useRepositoryPlace } from '../git/state/repository-place'
import { RepositorySelect } from '../git/view/repository-discovery'
import { UnreadableRepository } from '../git/view/unreadable-repository'
import { useRepository } from '../git/view/use-repository'
import { useI18n } from '../i18n/i18n-provider'
import { FolderElsewhere } from '../kit/panels/folder-elsewhere'
import { getRuntimeKey } from '../runtime/endpoint'
import { askForFocus } from '../shell/awaited-focus'
import type { SurfacePlace } from '../shell/context-panel/context-surface-views'
import { useUIStore } from '../shell/ui-store'
import { keepWriter } from '../ui/keep-focus'
import { recoverFocus } from '../ui/row-focus'
import { Button } from '../ui/button'
import { LoadFailure } from '../ui/load-failure'
import { Placeholder } from '../ui/placeholder'
import { useHostPlace } from '../source-control/data/host-place'
import { ChangedFiles, mostOpenAtFirst } from './changed-files'
import { ChangesOfPull } from './comments/changes-of-pull'
import { CommentsElsewhere } from './comments/comments-elsewhere'
import { useCommentsFollowRenames } from './comments/follow-renames'
import { WaitingComments } from './comments/waiting-comments'
import { useComparison } from './comparisons/use-comparison'
import { usePullComparison } from './comparisons/use-pull-comparison'
import { useDiffTexts } from './diff/diff-texts'
import { getDiffWorkers } from './diff/diff-workers'
import { listRepositoryFiles, type ReviewFile } from './files/review-files'
import { useTurnFiles } from './files/use-turn-files'
import { readingListOf } from './reading-store'
import type { ReviewCounts, ReviewScope } from './review-scopes'
import { ReviewToolbar } from './review-toolbar'
import { useReviewTarget } from './use-review-target'
import { useShownScope } from './use-shown-scope'

/** What has changed in a folder: in its files, in git's index, or by the agent's last turn. */
export function ChangesView({ directory, tab, visible }: SurfacePlace) {
  const folder = tab.targetDirectory ?? directory
  const { repository, hasNoFiles } = useProjectRepository(folder, visible)
  return (
    <div className="flex h-full min-h-0 flex-col">
      {folder !== directory && <FolderElsewhere directory={folder} />}
      <RepositorySelect directory={folder} />
      {/* Nothing that was begun in one folder goes on in another. */}
      <Changes
        key={`${getRuntimeKey()} ${folder} ${repository}`}
        {...{ folder, repository, directory, tab, visible }}
        hasRepository={!hasNoFiles}
      />
    </div>
  )
}

type ChangesProps = SurfacePlace & {
  /** Whose changes are shown. */
  folder: string
  /** The one that is shown where the folder holds several. */
  repository: string
  hasRepository: boolean
}

function Changes({ folder, repository, hasRepository, directory, tab, visible }: ChangesProps) {
  const { t } = useI18n()
  const { isGitRepo, branch, status, statusError, changedLines, isUpToDate, isSilent } = useRepository(repository, visible && hasRepository)
  const [controls, setControls] = useState<HTMLElement | null>(null)
  const place = useRepositoryPlace(repository, isGitRepo === true)
  const turn = useTurnFiles(folder, visible)
  const [shownScope, showForNow] = useShownScope({ folder, repository, isVisible: visible, chosen: tab.diffScope, turn })
  const scope = hasRepository ? shownScope : 'turn'
  const isCounted = useIsCounted(changedLines !== undefined, status?.files.length)
  const changes = useMemo(() => {
    if (!status || !place || !isCounted) return null
    const list = (side: 'working' | 'staged') => listRepositoryFiles(status, changedLines, side, place)
    return { working: list('working'), staged: list('staged') }
  }, [status, changedLines, place, isCounted])
  const host = useHostPlace(repository, isGitRepo === true)
  const hasHost = hasRepository && host.state === 'ready'
  const checkedOut = branch && branch !== 'HEAD' ? branch : null
  // Whoever comes back may find another branch there. While git is slow, they read on.
  const isInSight = visible && (isUpToDate || isSilent)
  const pulls = usePullComparison({
    isWanted: scope === 'pr',
    isVisible: isInSight,
    folder: repository,
    host,
    repository: place,
    branch: checkedOut,
  })
  const ofBranch = useComparison({
    scope: scope === 'branch' || scope === 'commit' ? scope : null,
    isVisible: isInSight,
    folder: repository,
    repository: place,
    branch: checkedOut,
    version: useMemo(() => ({ status, changedLines }), [status, changedLines]),
  })
  const comparison = pulls ?? ofBranch
  const files = comparison ? comparison.files : scope === 'turn' ? turn.shown : scope === 'staged' ? changes?.staged : changes?.working
  useCommentsFollowRenames(changes, pulls ? null : files, place, repository)
  const counts: ReviewCounts = {
    ...(hasRepository && { working: changes?.working.length, staged: changes?.staged.length }),
    turn: turn.shown?.length,
    ...(hasRepository && { branch: null, commit: null }),
    ...(hasHost && { pr: null }),
    ...(comparison && { [scope]: comparison.files?.length ?? null }),
  }
  const setScope = (next: ReviewScope) => {
    showForNow(null)
    const { setPendingDiff, openContextPanelTab } = useUIStore.getState()
    // Over a slow line a file that was asked for before would take the choice back.
    setPendingDiff(null)
    openContextPanelTab(directory, {
      mode: 'diff',
      diffScope: next,
      stagedDiff: next === 'staged',
      targetPath: null,
      targetDirectory: tab.targetDirectory,
    })
  }
  const isRepositoryRead = changes !== null || !hasRepository || Boolean(statusError)
  const target = useReviewTarget({
    directory,
    folder,
    repository,
    isVisible: visible,
    scope,
    // What can be staged or discarded comes first, also when the last turn is known sooner.
    lists: isRepositoryRead ? { ...changes, turn: turn.files } : {},
    isComplete: isRepositoryRead && turn.files !== null,
    isTurnOf: turn.areOf,
    showScope: (next) => (next === 'turn' ? showForNow(next) : setScope(next)),
  })

  useDiffTexts()
  // The workers take a moment to start, and the first diff comes soon.
  useEffect(() => void getDiffWorkers(), [])

  const body = useRef<HTMLDivElement>(null)
  const hasFocus = useRef(false)
  const isEmpty = files?.length === 0
  useEffect(() => {
    // After the last part is staged by keyboard, what comes next is one Tab away.
    if (isEmpty && hasFocus.current) recoverFocus(() => body.current)
  }, [isEmpty])

  const draw = () => {
    if (!folder)
      return (
        <Placeholder icon="folder" title={t('contextPanel.noProject')}>
          {t('diffView.state.selectSessionDirectory')}
        </Placeholder>
      )
    if (scope === 'turn') {
      if (!files) return <Placeholder isBusy>{t('diffView.state.loadingDiff')}</Placeholder>
      if (files.length === 0 && turn.failure) {
        return (
          <LoadFailure title={t('diffView.state.failedToLoadDiff')} onTryAgain={turn.reload}>
            {turn.failure}
          </LoadFailure>
        )
      }
    } else {
      if (!status && statusError) return <UnreadableRepository directory={repository} failure={statusError} />
      if (comparison?.notice) return comparison.notice
      // Whoever comes back may have changed files elsewhere.
      const isOutdated = files?.length === 0 && !comparison && visible && !isUpToDate
      if (!files || isOutdated) return <Placeholder isBusy>{t('diffView.state.loadingRepositoryStatus')}</Placeholder>
    }
    if (files.length === 0) {
      if (scope === 'branch' || scope === 'commit' || scope === 'pr') {
        return (
          <Placeholder icon="git-commit" title={t('gitView.empty.cleanTitle')}>
            {comparison?.emptyText}
          </Placeholder>
        )
      }
      const commit = () => {
        useUIStore.getState().showContextSurface(directory, 'git')
        askForFocus('commit-message')
      }
      const text = t(scope === 'turn' && turn.id === null ? 'diffView.state.noTurn' : emptyTexts[scope])
      return <NothingChanged {...{ scope, text, counts }} onScopeChange={setScope} onCommit={folder === directory ? commit : undefined} />
    }
    const shownFolder = scope === 'turn' ? folder : repository
    const list = readingListOf(shownFolder, scope, comparison?.source)
    return (
      <ChangedFiles
        key={list}
        list={list}
        files={files}
        target={target}
        directory={shownFolder}
        panelDirectory={directory}
        scope={scope === 'working' || scope === 'staged' ? scope : null}
        compared={comparison?.point ?? null}
        isVisible={visible}
        controls={controls}
      />
    )
  }
  return (
    <div className="flex min-h-0 flex-1 flex-col" onMouseDown={keepWriterAtToolbar}>
      <ReviewToolbar
        scope={scope}
        counts={counts}
        files={files ?? []}
        onScopeChange={setScope}
        picker={comparison?.picker}
        provider={host.state === 'ready' ? host.context.provider : undefined}
        place={{
          directory,
          folder,
          repository,
          source: comparison ? comparison.source : sources[scope],
          isElsewhere: folder !== directory || scope === 'commit' || (pulls?.isElsewhere ?? false),
        }}
        controls={setControls}
      />
      {/* Comments on files here are not on those of a pull request. */}
      <CommentsElsewhere files={pulls ? noFiles : files} />
      {pulls?.missing}
      <div
        ref={body}
        tabIndex={-1}
        className="min-h-0 flex-1 outline-none"
        onFocus={() => (hasFocus.current = true)}
        // A button that goes with its file loses the focus to nobody.
        onBlur={({ relatedTarget }) => (hasFocus.current &&= relatedTarget === null)}
      >
        <ChangesOfPull pull={pulls?.pull ?? null}>{draw()}</ChangesOfPull>
      </div>
      <WaitingComments directory={directory} />
    </div>
  )
}

/** In milliseconds. */
const longestCount = 3_000

/**
 * From their changed lines it is known how high open files will be. Without these the first ones would push the others down as they
 * come. Of many files only the names show.
 */
function useIsCounted(hasCounts: boolean, fileCount: number | undefined): boolean {
  const [isLate, setLate] = useState(false)
  const isListed = fileCount !== undefined
  useEffect(() => {
    if (!isListed) return undefined
    const timer = setTimeout(() => setLate(true), longestCount)
    return () => clearTimeout(timer)
  }, [isListed])
  return hasCounts || isLate || (isListed && fileCount > mostOpenAtFirst)
}

const noFiles: readonly ReviewFile[] = []

/** What a tour through the shown changes is about. */
const sources = {
  working: { kind: 'working-tree', scope: 'working' },
  staged: { kind: 'working-tree', scope: 'staged' },
  turn: null,
  branch: null,
  commit: null,
  pr: null,
} as const

type NothingChangedProps = {
  scope: keyof typeof emptyTexts
  text: string
  counts: ReviewCounts
  onScopeChange: (scope: ReviewScope) => void
  /** Left out where the git panel is about another folder. */
  onCommit: (() => void) | undefined
}

const emptyTitles = {
  working: 'diffView.state.cleanTitle',
  staged: 'diffView.state.nothingStagedTitle',
  turn: 'gitView.empty.cleanTitle',
} as const
const emptyTexts = {
  working: 'diffView.state.cleanWorkingTree',
  staged: 'diffView.state.nothingStaged',
  turn: 'diffView.state.noLastTurnChanges',
} as const
const leads = {
  working: 'diffView.actions.showChanged',
  staged: 'diffView.actions.showStaged',
  turn: 'diffView.actions.showLastTurn',
} as const

/** An agent may have staged or committed what it did: the way there is one press. */
function NothingChanged({ scope, text, counts, onScopeChange, onCommit }: NothingChangedProps) {
  const { t } = useI18n()
  const elsewhere = (['working', 'staged', 'turn'] as const).find((other) => other !== scope && counts[other])
  const action = elsewhere && (
    <>
      <Button size="sm" variant="outline" onClick={() => onScopeChange(elsewhere)}>
        {t(leads[elsewhere])}
      </Button>
      {elsewhere === 'staged' && onCommit && (
        <Button size="sm" onClick={onCommit}>
          {t('diffView.actions.commit')}
        </Button>
      )}
    </>
  )
  return (
    <Placeholder icon="git-commit" title={t(emptyTitles[scope])} action={action}>
      {text}
    </Placeholder>
  )
}

/** Whoever writes a comment goes on with it when they have the changes drawn in another way. The list puts buttons of its own there. */
function keepWriterAtToolbar(event: MouseEvent): void {
  if (event.target instanceof Element && event.target.closest('[role="toolbar"] button')) keepWriter(event)
}
