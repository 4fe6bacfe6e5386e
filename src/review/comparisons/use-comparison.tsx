/*
 * Turns a scope, a branch against its base or a single commit, into what the review shows. One of
 * two hooks settles what is compared, `wanted` carries that to useComparisonFiles, and the files
 * come back with a picker and, while there are none, a notice that says why. All these hooks run
 * on each render to keep their order, and flags tell the first two whether their scope is the
 * active one. Without a scope the result is null.
 */
import type { ReactNode } from 'react'
import type { RepositoryPlace } from '../../git/state/repository-place'
import { useI18n } from '../../i18n/i18n-provider'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import type { ReviewFile } from '../files/review-files'
import type { ComparedPoint } from '../files/diff-source'
import { BaseBranchPicker } from './base-branch-picker'
import { CommitPicker } from './commit-picker'
import type { WalkthroughSource } from '../../contract/walkthroughs'
import { formatBranchRefLabel, type Comparison } from './comparison'
import { useCommitComparison } from './use-commit-comparison'
import { useComparisonBase } from './use-comparison-base'
import { useComparisonFiles, type WantedComparison } from './use-comparison-files'

type Options = {
  scope: Comparison['kind'] | null
  isVisible: boolean
  folder: string
  /** Null until it is read. */
  repository: RepositoryPlace | null
  /** Null: none is checked out. */
  branch: string | null
  /** Another one whenever files, index or commits may have changed. */
  version: unknown
}

export type ShownComparison = {
  /** Null while there is nothing to show; `notice` says why. */
  files: ReviewFile[] | null
  /**
   * Null as well for a pull request, whose files bring their patches along.
   */
  point: ComparedPoint | null
  source: WalkthroughSource | null
  /** For the toolbar: what is compared with. */
  picker: ReactNode
  notice: ReactNode
  /**
   * For a list that was read and is empty. `notice` is false then, because an empty array still
   * counts as files.
   */
  emptyText: string
}

/** The checked out branch against another one, or one of its commits. */
export function useComparison({ scope, isVisible, folder, repository, branch, version }: Options): ShownComparison | null {
  const { t } = useI18n()
  const base = useComparisonBase(folder, branch, scope === 'branch')
  const commit = useCommitComparison(folder, branch, scope === 'commit', isVisible)
  let wanted: WantedComparison | null = null
  // A base that was found but not yet resolved is held back, since its files would be read only to
  // be replaced by those of another base. A chosen one needs no such wait.
  if (scope === 'branch' && base.ref && (base.isChosen || base.isResolved)) wanted = { bases: base.refs }
  if (scope === 'commit' && commit.selectedHash) wanted = { commit: commit.selectedHash }
  // `wanted` may be a new object in each render, as the hook compares it by its JSON. While it is
  // null nothing is read and `files` is null.
  const { files, point, failure, reload } = useComparisonFiles(folder, repository, wanted, version)
  // Stands below the hooks, which have to run in each render whatever the scope is.
  if (!scope) return null

  if (scope === 'branch') {
    const baseName = base.ref ? formatBranchRefLabel(base.ref) : ''
    const draw = () => {
      // Comes first because the notices below speak of a base, which only matters once a branch is
      // checked out.
      if (!branch)
        return (
          <Placeholder icon="git-branch" title={t('diffView.branch.noBranchTitle')}>
            {t('diffView.branch.noBranch')}
          </Placeholder>
        )
      // Tells a base that is still being looked for from one that was looked for in vain, which
      // the next check reports.
      if (!wanted && !base.isResolved) return <Placeholder isBusy>{t('diffView.branch.resolvingBase')}</Placeholder>
      if (!wanted)
        return (
          <Placeholder icon="git-branch" title={t('diffView.branch.noBaseTitle')}>
            {t('gitView.pr.toast.baseBranchRequired')}
          </Placeholder>
        )
      // Only reached without files. When a later read fails, useComparisonFiles keeps the earlier
      // files, and those stay on show instead.
      if (failure)
        return (
          <LoadFailure title={t('diffView.branch.loadError')} onTryAgain={reload}>
            {failure}
          </LoadFailure>
        )
      // What is left is a read under way, or a `repository` that is still null, without which no
      // files are listed.
      return <Placeholder isBusy>{t('diffView.branch.loadingFiles')}</Placeholder>
    }
    // `baseRef` is the starting point that was returned along with the files, not the ref of the
    // base branch, whose readable name goes into `baseName`. The source is therefore null until
    // the files have been read once.
    return {
      files,
      point,
      source:
        branch && point && 'since' in point ? { kind: 'branch', baseRef: point.since, headRef: `refs/heads/${branch}`, baseName } : null,
      picker: branch && <BaseBranchPicker directory={folder} branch={branch} base={base} />,
      notice: !files && draw(),
      emptyText: t('diffView.branch.empty', { base: baseName }),
    }
  }
  const draw = () => {
    if (failure)
      return (
        <LoadFailure title={t('diffView.state.failedToLoadDiff')} onTryAgain={reload}>
          {failure}
        </LoadFailure>
      )
    // A failed log only matters while no commit is wanted. With a stored pick the diff can be read
    // without the log.
    if (!wanted && commit.error)
      return (
        <LoadFailure title={t('commitComparison.loadError')} onTryAgain={commit.refresh}>
          {commit.error}
        </LoadFailure>
      )
    // The log was read without an error and held no commit.
    if (!wanted && !commit.isLoading) return <Placeholder icon="git-commit" title={t('gitView.history.noCommits')} />
    return <Placeholder isBusy>{t('diffView.state.loadingDiff')}</Placeholder>
  }
  // The source needs just the hash, so it is there before the files are.
  return {
    files,
    point,
    source: commit.selectedHash ? { kind: 'commit', hash: commit.selectedHash } : null,
    picker: <CommitPicker {...commit} />,
    notice: !files && draw(),
    emptyText: t('commitComparison.emptyDiff'),
  }
}
