/*
 * Tells in the git panel that an operation is unfinished, and offers to continue, abort or resolve
 * it. The status in the git store decides whether the banner is drawn and what it says; the
 * conflicts store decides whether the dialog is open over it. Continuing can stop on new
 * conflicts, which opens that dialog through the store. One action runs at a time, and its failure
 * ends in a toast.
 */
import { useState } from 'react'
import type { GitStatus } from '../../contract/git'
import { useI18n } from '../../i18n/i18n-provider'
import { joinSentences } from '../../i18n/join-sentences'
import { byCount } from '../../i18n/plural-forms'
import { normalizePath } from '../../lib/paths'
import { Button } from '../../ui/button'
import { Icon } from '../../ui/icons/icon'
import { LateDialog } from '../../ui/late-view'
import { PanelNotice } from '../../ui/panel-notice'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { commitStaged } from '../changes/commit-staged'
import { stopGitChange } from '../changes/stop-change'
import { useGitStore } from '../state/git-store'
import { tellRestoreFailure } from '../stashes/tell-restore-failure'
import { askAndAbort } from './ask-and-abort'
import { closeConflicts, openConflicts, useConflictsStore } from './conflicts-store'
import { describeOperation } from './describe-operation'
import { continueOperation } from './merging-api'

/**
 * Imported on first use, so the dialog's code isn't loaded with the panel.
 */
const loadDialog = () => import('./conflict-resolution-dialog').then((module) => module.ConflictResolutionDialog)

/** What was begun in the folder and isn't finished, with the way out. Draws nothing while there is none. */
export function InProgressOperationBanner({ directory }: { directory: string }) {
  // The conflicts store holds normalized paths. A raw one could miss both the status and the
  // comparison below, and no dialog would appear.
  const path = normalizePath(directory)
  const status = useGitStore((state) => state.directories.get(path)?.status)
  const { directory: asked, isNew } = useConflictsStore()
  // The key gives each kind of operation a fresh banner, so a running state of the last one isn't
  // carried over. The dialog stands beside the banner and not in it: it depends on the folder
  // asked about, not on the status.
  return (
    <>
      {status?.attentionReason && (
        <Banner key={status.attentionReason} directory={path} status={status} operation={status.attentionReason} />
      )}
      {asked === path && (
        <LateDialog load={loadDialog} props={{ directory: path, isNew, onClose: closeConflicts }} onFailure={closeConflicts} />
      )}
    </>
  )
}

/**
 * The operation is passed apart from the status, because the check for null in the parent doesn't
 * narrow the field inside it.
 */
type BannerProps = { directory: string; status: GitStatus; operation: NonNullable<GitStatus['attentionReason']> }

function Banner({ directory, status, operation }: BannerProps) {
  const { t } = useI18n()
  // Names the action as well, since aborting and continuing show different buttons while they run.
  const [running, setRunning] = useState<'abort' | 'continue' | null>(null)
  // Files with "U" in the index are still unmerged. This number picks the title, the hint and
  // whether resolving or continuing is offered.
  const count = status.files.filter(({ index }) => index === 'U').length
  const name = t(`gitView.operation.${operation}`)
  // The failure is caught before the state is reset, so the buttons come back either way. The
  // action also picks the text of the toast.
  const run = async (action: 'abort' | 'continue', work: () => Promise<void>) => {
    setRunning(action)
    await work().catch((error: Error) => toast.failure(t(`gitView.operation.${action}Failed`), error))
    setRunning(null)
  }
  const goOn = async () => {
    // No continue button is drawn for a bisect; the check also narrows the type for the calls
    // below.
    if (operation === 'bisect') return
    // A merge takes the message that may stand in the panel.
    if (operation === 'merge') return void (await commitStaged(directory))
    const result = await continueOperation(directory, operation)
    // A rebase of several commits may stop again at the next one. The dialog then opens without
    // isNew, so an abort from there asks first.
    if (result.conflict) openConflicts(directory)
    // Told whether or not there was a conflict, as the same result carries both.
    tellRestoreFailure(result)
  }
  // With 0 conflicts the title names just the operation, with 1 the singular text is taken, with 3
  // the plural one with its number.
  const title =
    count === 0
      ? t('gitView.operation.inProgressTitle', { operation: name })
      : t(byCount(count, 'gitView.operation.inProgressTitleOneConflict', 'gitView.operation.inProgressTitleManyConflicts'), {
          operation: name,
          count,
        })
  // While continuing, the abort button gives way to one that stops the work. It doesn't go through
  // `run`: the continue that is still awaited there resets the state when it ends.
  const actions = (
    <>
      {running === 'continue' ? (
        // A hook may hang.
        <Button size="xs" variant="outline" onClick={() => void stopGitChange(directory)}>
          {t('gitView.commit.stop')}
        </Button>
      ) : (
        <Button
          size="xs"
          variant="outline"
          disabled={running !== null}
          onClick={() => void run('abort', () => askAndAbort(directory, operation))}
        >
          {running === 'abort' && <Spinner />}
          {t('gitView.operation.abort')}
        </Button>
      )}
      {operation !== 'bisect' &&
        (count > 0 ? (
          <Button size="xs" disabled={running !== null} onClick={() => openConflicts(directory)}>
            {t('gitView.operation.resolveWithAi')}
          </Button>
        ) : (
          <Button size="xs" disabled={running !== null} onClick={() => void run('continue', goOn)}>
            {running === 'continue' && <Spinner />}
            {t('gitView.operation.continue')}
          </Button>
        ))}
    </>
  )
  return (
    <section aria-label={title} className="shrink-0">
      <PanelNotice tone="warning" icon={<Icon name="git-merge" className="size-3.5" />} title={title} actions={actions}>
        {joinSentences([describeOperation(status), t(hintOf(operation, count))])}
      </PanelNotice>
    </section>
  )
}

/**
 * A bisect is answered first, as its hint doesn't depend on conflicts. A merge with 2 of them gets
 * the hint to resolve, with 0 the one that it can continue.
 */
function hintOf(operation: BannerProps['operation'], conflictCount: number) {
  if (operation === 'bisect') return 'gitView.operation.bisectHint'
  return conflictCount > 0 ? 'gitView.operation.resolveConflictsHint' : 'gitView.operation.readyToContinueHint'
}
