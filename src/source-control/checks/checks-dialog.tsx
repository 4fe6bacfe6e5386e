/*
 * Shows the check runs of a pull request's head commit and keeps them up to date while the dialog
 * is in use. Runs read for another commit are held back, so the list is empty until an answer
 * matches the head. Failed runs come first, and the first of them is open until somebody toggles a
 * row. As long as a run is unfinished or the answer belongs to another commit, a timer asks again.
 */
import { useEffect, useEffectEvent, useState } from 'react'
import type { SourceControlContext } from '../../contract/source-control'
import type { CiRun, PullReference } from '../../contract/trackers'
import { useI18n } from '../../i18n/i18n-provider'
import { Button } from '../../ui/button'
import { Dialog, DialogContent, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { LoadFailure } from '../../ui/load-failure'
import { Placeholder } from '../../ui/placeholder'
import { useAwaited } from '../../ui/use-awaited'
import { usePullChecks } from '../data/references'
import { itemLabel } from '../items/item-looks'
import { ChecksSummary } from '../items/item-parts'
import { CheckRun } from './check-run'
import { isFailedConclusion } from './failed-conclusion'

/** In milliseconds, after an answer. */
const lookingAgain = 10_000
/** Where a project checks only some commits, nothing ever comes for the others. */
const longestWait = 60_000

type ChecksDialogProps = {
  open: boolean
  onOpenChange(open: boolean): void
  pull: PullReference
  context: SourceControlContext
  /** Gives failed runs to the agent. */
  onAttachFailed?(runs: readonly CiRun[]): void
}

/** What the host's machines say about the commits of a pull request. */
export function ChecksDialog({ open, onOpenChange, pull, context, onAttachFailed }: ChecksDialogProps) {
  const { t } = useI18n()
  // A closed dialog passes null in place of a pull request to ask about.
  const { value, failure, isLoading, loadedAt, reload } = usePullChecks(open ? { context, number: pull.number } : null)
  // Checks of earlier commits say nothing about this one.
  const all = value?.headSha === pull.headSha ? value.runs : []
  const failed = all.filter(({ conclusion }) => isFailedConclusion(conclusion))
  // They are what somebody came for.
  const runs = [...failed, ...all.filter((run) => !failed.includes(run))]
  // Looks at the filtered runs, so unfinished runs of another commit do not count here;
  // `isOutdated` covers that case.
  const isPending = runs.some(({ status }) => status !== 'completed')
  // No answer yet is not outdated: the first load is under way, or has failed.
  const isOutdated = value !== undefined && value.headSha !== pull.headSha
  const isAwaited = useAwaited(open && isOutdated, pull.headSha, longestWait)
  // As an effect event it reads the latest `open` and `isOutdated` without being a dependency. The
  // effect below thus runs on mount and when the head commit changes, not each time the dialog
  // opens or an answer arrives.
  const lookAfterPush = useEffectEvent(() => void (open && isOutdated && reload()))
  useEffect(() => lookAfterPush(), [pull.headSha])
  useEffect(() => {
    // The clock stands still during a load, so the ten seconds count from its end. `loadedAt` is a
    // dependency to start them anew with each new answer.
    if (!(isPending || isOutdated) || isLoading) return undefined
    // A page in the background skips its turn, but the timer goes on and asks at the next one
    // after the page is back.
    const timer = setInterval(() => !document.hidden && void reload(), lookingAgain)
    return () => clearInterval(timer)
  }, [isPending, isOutdated, isLoading, loadedAt, reload])
  // Null means that nobody has toggled a row yet. An empty array is a choice: all rows were
  // closed, and none opens by itself again.
  const [chosenIds, setChosenIds] = useState<readonly string[] | null>(null)
  const openIds = chosenIds ?? failed.slice(0, 1).map(({ id }) => id)
  // Starts from `openIds`, not `chosenIds`, so the row opened by default counts. With failed runs
  // a and b, a is open; toggling b gives a and b, then toggling a leaves b.
  const toggle = (id: string) => setChosenIds(openIds.includes(id) ? openIds.filter((other) => other !== id) : [...openIds, id])
  const attachFailed = (give: (given: readonly CiRun[]) => void) => {
    give(failed)
    onOpenChange(false)
  }
  return (
    <Dialog open={open} onOpenChange={onOpenChange}>
      <DialogContent className="max-h-[85dvh] max-w-2xl">
        <DialogHeader>
          <DialogTitle>{t('sourceBoard.checks.title', { reference: itemLabel(pull) })}</DialogTitle>
          <div className="flex min-h-7 flex-wrap items-center gap-x-3 gap-y-2 text-muted-foreground">
            <ChecksSummary checks={(!isOutdated && value?.summary) || null} />
            {onAttachFailed && failed.length > 0 && (
              <Button variant="outline" size="xs" className="ms-auto" onClick={() => attachFailed(onAttachFailed)}>
                {t('gitView.pr.actions.resolveFailedChecks')}
              </Button>
            )}
          </div>
        </DialogHeader>
        {failure && runs.length > 0 && (
          <p role="alert" className="text-warning">
            {t('sourceBoard.checks.loadFailed', { error: failure })}
          </p>
        )}
        {runs.length > 0 ? (
          <ul className="flex flex-col divide-y rounded-lg border">
            {runs.map((run, index) => (
              <CheckRun key={`${run.id}:${index}`} run={run} isOpen={openIds.includes(run.id)} onToggle={() => toggle(run.id)} />
            ))}
          </ul>
        ) : failure ? (
          <LoadFailure title={t('sourceBoard.checks.loadFailed', { error: '' })} onTryAgain={reload} className="h-40">
            {failure}
          </LoadFailure>
        ) : (
          <Placeholder
            isBusy={!value || isAwaited}
            title={t(value && !isAwaited ? 'sourceBoard.checks.empty' : 'references.picker.loading')}
            className="h-40"
          />
        )}
      </DialogContent>
    </Dialog>
  )
}
