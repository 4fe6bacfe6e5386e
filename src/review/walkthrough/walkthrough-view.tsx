/*
 * Shows the walkthrough of a chosen change in a panel and keeps it up to date while it is visible.
 * The outer components rule out places without a usable repository, and the inner one draws the
 * toolbar, the progress, an obstacle or the tour. Reading and generating go through the
 * walkthrough store, and their outcome returns as an entry from which each render derives what to
 * show. An effect starts the first read and repeats it after file changes, reconnects and pauses.
 */
import { useEffect, useMemo } from 'react'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import type { WalkthroughSource } from '../../contract/walkthroughs'
import { onGitMutation } from '../../git/api/change-repository'
import { useProjectRepository, useRepositoryPlace } from '../../git/state/repository-place'
import { RepositorySelect } from '../../git/view/repository-discovery'
import { useRepository } from '../../git/view/use-repository'
import { useI18n } from '../../i18n/i18n-provider'
import { FolderElsewhere } from '../../kit/panels/folder-elsewhere'
import { isPathWithin } from '../../lib/paths'
import { getRuntimeKey } from '../../runtime/endpoint'
import type { SurfacePlace } from '../../shell/context-panel/context-surface-views'
import { followStream } from '../../sync/events/event-followers'
import { onGitRefreshHint } from '../../sync/events/git-refresh'
import { Button } from '../../ui/button'
import { Placeholder } from '../../ui/placeholder'
import { ChangesOfPull } from '../comments/changes-of-pull'
import { usePresentPull } from '../comparisons/use-present-pull'
import { getDiffWorkers } from '../diff/diff-workers'
import { useDiffTexts } from '../diff/diff-texts'
import { BlockedTour } from './blocked-tour'
import { buildTour } from './build-tour'
import { StageList } from './stage-list'
import { TourPages } from './tour-pages'
import { TourToolbar } from './tour-toolbar'
import { useStageProgress } from './use-stage-progress'
import { showWalkthroughOf, useWalkthroughSource } from './walkthrough-choices-store'
import { generateTour, loadTour, loadTourAfterOutage, useWalkthrough } from './walkthrough-store'

/** A change, explained part by part in an order that a model has chosen. */
export function WalkthroughView({ directory, tab, visible }: SurfacePlace) {
  const { t } = useI18n()
  const folder = tab.targetDirectory ?? directory
  // Stands above the early returns because hooks have to run in the same order on each render,
  // even when there is no folder.
  const { repository, hasNoFiles } = useProjectRepository(folder, visible)
  if (!folder)
    return (
      <Placeholder icon="folder" title={t('contextPanel.noProject')}>
        {t('walkthrough.noFolder')}
      </Placeholder>
    )
  if (spaceIdOfDirectory(folder) !== null)
    return (
      <Placeholder icon="box-3" title={t('walkthrough.inSpaceTitle')}>
        {t('walkthrough.inSpace')}
      </Placeholder>
    )
  if (hasNoFiles) {
    return (
      <Placeholder icon="git-branch" title={t('gitView.empty.notGitRepository')}>
        {t('walkthrough.noRepository')}
      </Placeholder>
    )
  }
  // The key mounts the view anew when the server or the repository changes, so a progress step of
  // the former one isn't carried over.
  return (
    <div className="flex h-full min-h-0 flex-col">
      {folder !== directory && <FolderElsewhere directory={folder} />}
      <RepositorySelect directory={folder} />
      <Walkthrough key={`${getRuntimeKey()} ${repository}`} folder={repository} directory={directory} isVisible={visible} />
    </div>
  )
}

type WalkthroughProps = { folder: string; directory: string; isVisible: boolean }

function Walkthrough({ folder, directory, isVisible }: WalkthroughProps) {
  const { t } = useI18n()
  const { isGitRepo, statusError } = useRepository(folder, isVisible)
  // A failed status check lets the tour through as well. Otherwise the placeholder would stay busy
  // for as long as the check fails.
  if (isGitRepo || statusError) return <Tour {...{ folder, directory, isVisible }} />
  return <Placeholder isBusy>{t('gitView.loading.checkingRepository')}</Placeholder>
}

function Tour({ folder, directory, isVisible }: WalkthroughProps) {
  const { t } = useI18n()
  const repository = useRepositoryPlace(folder, true)
  const chosen = useWalkthroughSource(folder)
  // The hook runs for other kinds too, with null, and the stored source then stands. Everything
  // below uses `source` and not `chosen`, so that reading, generating and cancelling share one
  // key.
  const source = usePresentPull(chosen.kind === 'pull' ? chosen : null, isVisible) ?? chosen
  const entry = useWalkthrough(folder, source)
  const { status, stage, result, error } = entry
  useUpToDateTour(folder, source, isVisible)
  useDiffTexts()
  // `void` drops what the call returns, which React would otherwise take for a cleanup.
  useEffect(() => void getDiffWorkers(), [])
  // Tied to the result alone, so a change of stage or status doesn't build the tour again.
  const tour = useMemo(() => result && buildTour(result), [result])
  // Outlasts the generating itself: when the tour is ready while step 1 is shown, steps 2 and 3
  // follow at 450 ms each, and null comes after 1350 ms in all.
  const step = useStageProgress(stage, status === 'generating')
  const generate = (force = false) => void generateTour(folder, source, { force })
  const lookAgain = () => void loadTour(folder, source)

  // A result without hunks shows no tour, whatever was built from it.
  const shown = result && result.hunks.length > 0 ? tour : null
  // An error comes before the readiness, which may stem from an earlier result that was kept.
  const obstacle = error ?? (result?.readiness.ready === false ? result.readiness : null)
  // The order matters: a tour that can be shown stays while a new one is written or after a
  // failure. Only without one do the steps or the obstacle take its place.
  const draw = () => {
    if (shown && repository)
      return (
        <ChangesOfPull pull={source.kind === 'pull' ? source : null}>
          <TourPages tour={shown} {...{ directory, repository, isVisible }} />
        </ChangesOfPull>
      )
    if (step !== null || obstacle) return null
    // A tour that gets this far is still waiting for its repository.
    if (!result || shown) return <Placeholder isBusy>{t('walkthrough.loading')}</Placeholder>
    // The set counts each file once: three hunks in two files give a count of 3 and 2 files.
    const count = t('walkthrough.empty.count', { count: result.hunks.length, files: new Set(result.hunks.map(({ path }) => path)).size })
    return (
      <Placeholder
        icon="route"
        title={t('walkthrough.empty.title')}
        action={<Button onClick={() => generate()}>{t('walkthrough.action.generate')}</Button>}
      >
        {t('walkthrough.empty.description')}
        <span className="mt-2 block text-meta">{count}</span>
      </Placeholder>
    )
  }
  const pages = draw()
  // Retrying after an error forces a new tour, while a change that merely isn't ready is read
  // again.
  return (
    <div className="flex min-h-0 flex-1 flex-col">
      <TourToolbar
        {...{ folder, source, entry }}
        hasTour={shown !== null}
        onSourceChange={(chosen) => showWalkthroughOf(folder, chosen)}
        onGenerate={() => generate(true)}
      />
      {step !== null && <StageList step={step} isAlone={!shown} />}
      {step === null && obstacle && (
        <BlockedTour
          {...{ folder, source }}
          failure={obstacle}
          isBeside={shown !== null}
          onRetry={error ? () => generate(true) : lookAgain}
          onRefresh={lookAgain}
        />
      )}
      {pages && <div className="min-h-0 flex-1">{pages}</div>}
    </div>
  )
}

/** In milliseconds: the agent changes files one after the other. */
const settlingTime = 1_000
/** Editors and terminals change files too, and tell nobody. */
const lookingAgain = 5_000
/** Where that takes long it is done less often. */
const restFactor = 10
/**
 * Reached as soon as a read takes 6 seconds.
 */
const longestRest = 60_000

/** Reads the tour when it is seen, and again when files have changed. */
function useUpToDateTour(folder: string, source: WalkthroughSource, isVisible: boolean): void {
  // Compares `source` by identity: a new object with the same content would stop everything here
  // and read again.
  useEffect(() => {
    if (!isVisible) return
    let timer: ReturnType<typeof setTimeout> | undefined
    let pause: ReturnType<typeof setTimeout> | undefined
    // Clearing the timers can't stop a read that is under way. This flag keeps it from setting
    // another pause after the cleanup.
    let isOver = false
    const readAgain = () => loadTour(folder, source, { isUnasked: true })
    const look = (changed: string) => {
      // Both directions count: for `/a/b`, a change reported for `/a/b/c` or for `/a` leads to a
      // read, one for `/a/d` doesn't.
      if (!isPathWithin(changed, folder) && !isPathWithin(folder, changed)) return
      // Each change starts the wait afresh: changes at 0, 400 and 800 ms lead to one read at 1800
      // ms.
      clearTimeout(timer)
      timer = setTimeout(() => void readAgain(), settlingTime)
    }
    // Sets the next pause only when the read before it has settled, so the reads of this loop
    // don't pile up. While the page is hidden it goes on without reading.
    const goOn = async (reading: Promise<void> | null) => {
      const begin = performance.now()
      await reading
      // A read of 300 ms rests for 5 seconds, one of 2 seconds for 20, and one of 8 seconds for 60
      // instead of 80.
      const rest = Math.min(longestRest, Math.max(lookingAgain, (performance.now() - begin) * restFactor))
      // A commit stays what it is, and so do those of a pull request.
      if (!isOver && source.kind !== 'commit' && source.kind !== 'pull')
        pause = setTimeout(() => void goOn(document.hidden ? null : readAgain()), rest)
    }
    // The first read isn't marked as unasked, so it shows as loading and clears an earlier
    // failure, unless a tour is being written.
    void goOn(loadTour(folder, source))
    const stops = [
      onGitRefreshHint((hint) => look(hint.directory)),
      onGitMutation(look),
      followStream(({ type }) => type === 'connected' && void loadTourAfterOutage(folder, source)),
    ]
    return () => {
      isOver = true
      clearTimeout(timer)
      clearTimeout(pause)
      for (const stop of stops) stop()
    }
  }, [folder, source, isVisible])
}
