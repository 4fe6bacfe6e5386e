/*
 * Shows what a pull request changes, taken from the diff that its host returns. The one picked in
 * the compared pull store comes first, else that of the checked out branch, and its newest known
 * commit decides which diff is read. That diff is split into patches, one for each file, and goes
 * out in the same shape as the other comparisons, with a warning if it was cut. During a reload
 * the last diff of the same pull request stays in view.
 */
import { type ReactNode, useMemo } from 'react'
import type { ComparedPull } from '../../contract/walkthroughs'
import type { RepositoryPlace } from '../../git/state/repository-place'
import { useI18n } from '../../i18n/i18n-provider'
import { factsOfChange } from '../../lib/change-facts'
import { listPatchedFiles } from '../../lib/patched-files'
import { pullLabel } from '../../shell/branch-pulls'
import { HostObstacle } from '../../source-control/data/host-obstacle'
import { type HostPlace, isSameRepository, placeOfItem } from '../../source-control/data/host-place'
import { readPullFile, usePullDiff } from '../../source-control/data/references'
import { addressOfPull } from '../../source-control/items/item-links'
import { useBranchPlace } from '../../source-control/pulls/use-branch-place'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { LoadFailure } from '../../ui/load-failure'
import { PanelNotice } from '../../ui/panel-notice'
import { Placeholder } from '../../ui/placeholder'
import { useLastShown } from '../../ui/use-last-shown'
import { takePatchBack } from '../diff/whole-files'
import { listComparedFiles } from '../files/review-files'
import { useComparedPull } from './compared-pull-store'
import { PullPicker } from './pull-picker'
import { usePresentPull } from './use-present-pull'
import { useReadOn } from './use-read-on'
import type { ShownComparison } from './use-comparison'

type Options = {
  isWanted: boolean
  isVisible: boolean
  folder: string
  host: HostPlace
  /** Null until it is read. */
  repository: RepositoryPlace | null
  /** Null: none is checked out. */
  branch: string | null
}

/**
 * Makes pull requests comparable by content, as their objects are made anew when a commit changes.
 */
const nameOf = (pull: ComparedPull) => JSON.stringify(factsOfChange({ kind: 'pull', ...pull }))

/** What a pull request changes, as its host tells it: that of the checked out branch until somebody chooses another one. */
export function usePullComparison({
  isWanted,
  isVisible,
  folder,
  host,
  repository,
  branch,
}: Options): (ShownComparison & { pull: ComparedPull | null; isElsewhere: boolean; missing: ReactNode }) | null {
  const { t } = useI18n()
  // With null for the branch and false for the flag, the hook is told that nothing is wanted from
  // it.
  const place = useBranchPlace(folder, isWanted ? branch : null, isWanted)
  const isBranchKnown = place.state === 'ready'
  // Stands in until the place of the branch is known, so the picker can already be offered.
  const usual = host.state === 'ready' ? host.context : null
  // The branch may lie at another host than the repository's other items.
  const context = !isWanted ? null : isBranchKnown ? place.context : usual
  // Null while the place is loading too, so a missing pull request of the branch is not final
  // until then.
  const own = isBranchKnown ? place.pull : null
  const { pull: compared, choice } = useComparedPull(folder)
  // A pick gets its newest commit here. The branch's own pull request goes without this step and
  // uses the commit that came with the place.
  const chosen = usePresentPull(isWanted && compared ? compared : null, isVisible)
  // Memoized so that the object stays the same between renders for the hooks that take it. Without
  // a context even a picked pull request has to wait.
  const present = useMemo((): ComparedPull | null => {
    if (!context) return null
    return chosen ?? (own ? { context: placeOfItem(context, own), number: own.number, headSha: own.headSha } : null)
  }, [context, chosen, own])
  const pull = useReadOn({ value: present, name: present && nameOf(present), choice }, context !== null && isVisible)
  const { value, failure, reload } = usePullDiff(pull)
  // Keeps a diff together with the pull request it was read for. After a push `pull` already names
  // the new commit, while `last` still pairs the old diff with the old one.
  const read = useMemo(() => (pull && value ? { pull, value } : null), [pull, value])
  const last = useLastShown(read)
  // After a push, what is being read stays until the new changes are there.
  const shown = read ?? (last && pull && !failure && nameOf(last.pull) === nameOf(pull) ? last : null)
  const files = useMemo(() => {
    // Null means not there yet and brings up the notice, while a diff without files gives an empty
    // list and `emptyText`.
    if (!shown || !repository) return null
    const found = listPatchedFiles(shown.value.diff)
    // The patches are put back by path further down, as listComparedFiles is called for the list
    // and not for them.
    const patches = new Map(found.map(({ path, patch }) => [path, patch]))
    // Asks with `shown.pull` and not with `pull`: while an older diff stays in view, the file has
    // to come from the same commit as its patch. Only one version is read, and takePatchBack works
    // with that and the patch.
    const loadWhole = async (path: string) => takePatchBack(patches.get(path)!, await readPullFile(shown.pull, path))
    return listComparedFiles(
      found.map((file) => ({ ...file, isBinary: false })),
      repository,
    ).map((file) => ({ ...file, patch: patches.get(file.path), loadWholeFiles: () => loadWhole(file.path) }))
  }, [shown, repository])
  // Stands below the hooks, which have to run in each render.
  if (!isWanted) return null

  const draw = () => {
    // Neither the branch nor the host has given a context, so the host's own state is what there
    // is to explain.
    if (!context) return <HostObstacle place={host} />
    // The branch may still turn out to have a pull request, so it is too early to say that there
    // is none.
    if (!pull && place.state === 'loading' && branch) return <Placeholder isBusy title={t('references.picker.loading')} />
    if (!pull)
      return (
        <Placeholder icon="git-pull-request" title={t('diffView.pull.none', { provider: context.provider })}>
          {t('diffView.pull.noneHint')}
        </Placeholder>
      )
    // A failure also rules out falling back to the last diff, so that an old state doesn't hide
    // it.
    if (failure)
      return (
        <LoadFailure title={t('diffView.state.failedToLoadDiff')} onTryAgain={reload}>
          {failure}
        </LoadFailure>
      )
    return <Placeholder isBusy>{t('diffView.state.loadingDiff')}</Placeholder>
  }
  // `isElsewhere` compares number and repository, as two repositories can both have a number 12.
  // If the branch has 12, a picked 15 is elsewhere and a picked 12 of the same repository is not.
  // A branch without a pull request makes any shown one elsewhere.
  return {
    files,
    pull,
    isElsewhere: pull !== null && !(own?.number === pull.number && isSameRepository(own, pull.context)),
    point: null,
    source: pull && { kind: 'pull', ...pull },
    picker: context && (
      <PullPicker folder={folder} context={context} label={pull && pullLabel({ provider: context.provider, number: pull.number })} />
    ),
    notice: !files && draw(),
    missing: pull && shown?.value.isCut && <MissingFiles pull={pull} />,
    emptyText: t(shown?.value.isCut ? 'references.picker.changes.tooLarge' : 'references.picker.changes.none'),
  }
}

/** Nobody may approve what they have not seen. */
function MissingFiles({ pull: { context, number } }: { pull: ComparedPull }) {
  const { t } = useI18n()
  // Each provider other than `github` is shown as GitLab, so a third one would need its own name
  // here.
  const provider = context.provider === 'github' ? 'GitHub' : 'GitLab'
  return (
    <PanelNotice
      role="status"
      tone="warning"
      actions={
        <Button size="xs" variant="outline" onClick={() => void openExternalLink(addressOfPull(context, number))}>
          {t('gitView.header.openRepository', { provider })}
        </Button>
      }
    >
      {t('diffView.pull.filesMissing')}
    </PanelNotice>
  )
}
