/*
 * Shows the conflicts that an operation left in a folder and lets the user abort, put it off or
 * give them to an agent. The details are read when the dialog appears; until then the git status
 * tells which operation it is. Handing over needs the details, while aborting is also offered when
 * reading them failed. Both ways out end in onClose, since the parent decides whether the dialog
 * exists.
 */
import { useEffect, useState } from 'react'
import type { ConflictDetails } from '../../contract/git-history'
import { useI18n } from '../../i18n/i18n-provider'
import { revealHiddenCharacters } from '../../lib/hidden-characters'
import type { Handoff } from '../../sessions/drafts/composer-input-store'
import { explainFailure } from '../../sessions/describe-failure'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { showChat } from '../../shell/show-chat'
import { Button } from '../../ui/button'
import { ConfirmingButton } from '../../ui/dialogs/confirming-button'
import { Dialog, DialogContent, DialogDescription, DialogFooter, DialogHeader, DialogTitle } from '../../ui/dialogs/dialog'
import { Spinner } from '../../ui/spinner'
import { toast } from '../../ui/toast'
import { useGitStore } from '../state/git-store'
import { askAndAbort } from './ask-and-abort'
import { buildConflictHandoff } from './conflict-handoff'
import { aimAtCurrentSession, handToNewSession } from './hand-to-agent'
import { getConflictDetails } from './merging-api'

/** Hands the conflicts of a folder to the agent. */
export function ConflictResolutionDialog({ directory, isNew, onClose }: { directory: string; isNew: boolean; onClose: () => void }) {
  const { t } = useI18n()
  // Without a session only a new one is offered to take the conflicts.
  const hasSession = useSessionUiStore((state) => state.currentSessionId !== null)
  // Stands in for the operation until the details are there, and for good if they can't be read,
  // so the title and the abort button still work.
  const begun = useGitStore((state) => state.directories.get(directory)?.status?.attentionReason)
  // At most one of details and failure is set by a read; while both are null the dialog shows that
  // it is loading.
  const [details, setDetails] = useState<ConflictDetails | null>(null)
  const [failure, setFailure] = useState<string | null>(null)
  useEffect(() => {
    // An answer that comes after the folder changed or the dialog closed is dropped, or it would
    // show the conflicts of another folder.
    let isCurrent = true
    getConflictDetails(directory).then(
      (next) => isCurrent && setDetails(next),
      (error: unknown) => isCurrent && setFailure(explainFailure(error)),
    )
    return () => {
      isCurrent = false
    }
  }, [directory])

  // The handoff is built before anything closes: if a prompt can't be rendered, the dialog stays
  // open with a toast and the user can press again. `hand` decides which chat receives it. For the
  // current session it is made at the press, before this function waits.
  const handOver = async (hand: (handoff: Handoff) => void) => {
    if (!details) return
    try {
      hand(await buildConflictHandoff(directory, details))
      onClose()
      showChat()
    } catch (error) {
      toast.failure(t('gitView.conflict.errorLoadingDetails'), error)
    }
  }
  // What git answered just now goes before the status in the store, which may be older.
  const operation = details?.operation ?? begun
  // Closes first, so that the question of askAndAbort doesn't stand on top of this dialog. The
  // details go along only when git has just stopped on the conflicts: askAndAbort compares them
  // with a fresh read and may then skip its question about loss. In other cases they become
  // undefined and it asks. The button exists only with an operation, which is why the assertion
  // holds.
  const abort = () => {
    onClose()
    askAndAbort(directory, operation!, (isNew && details) || undefined).catch((error: Error) =>
      toast.failure(t('gitView.operation.abortFailed'), error),
    )
  }
  // Either of both answers comes in a moment. A title that changes while it is read says less.
  if (!operation && failure === null) return null
  // Open for as long as it is mounted. Escape or a click outside reaches onClose as a change to
  // not open.
  return (
    <Dialog open onOpenChange={(open) => !open && onClose()}>
      <DialogContent className="max-w-xl">
        <DialogHeader>
          <DialogTitle>
            {operation
              ? t('gitView.conflict.detectedTitle', { operation: t(`gitView.operation.${operation}`) })
              : t('gitView.operation.conflictsLeft')}
          </DialogTitle>
          <DialogDescription>{t('gitView.conflict.detectedDescription')}</DialogDescription>
        </DialogHeader>
        {failure !== null && (
          <p role="alert" className="wrap-anywhere text-error">
            {t('gitView.conflict.errorLoadingDetails')}: {failure}
          </p>
        )}
        {!details && failure === null && (
          <p role="status" className="flex items-center gap-2 text-muted-foreground">
            <Spinner />
            {t('gitView.conflict.loading')}
          </p>
        )}
        {details && <Details details={details} />}
        <DialogFooter className="sm:flex-wrap">
          {operation && (details || failure !== null) && (
            <Button size="sm" variant="ghost" className="sm:me-auto" onClick={abort}>
              {t('gitView.operation.abort')}
            </Button>
          )}
          <Button size="sm" variant="outline" onClick={onClose}>
            {t('gitView.conflict.continueLater')}
          </Button>
          {hasSession && (
            <Button size="sm" variant="outline" disabled={!details} onClick={() => void handOver(aimAtCurrentSession())}>
              {t('gitView.conflict.resolveCurrentSession')}
            </Button>
          )}
          <ConfirmingButton
            question={details}
            disabled={!details}
            onClick={() => void handOver((handoff) => handToNewSession(directory, handoff))}
          >
            {t('gitView.conflict.resolveNewSession')}
          </ConfirmingButton>
        </DialogFooter>
      </DialogContent>
    </Dialog>
  )
}

/**
 * Lists at most 200 paths, while the number beside the heading counts all that the details hold:
 * with 250 it says 250 above 200 rows. A part without content is left out with its heading.
 */
function Details({ details: { unmergedFiles, headInfo } }: { details: ConflictDetails }) {
  const { t } = useI18n()
  return (
    <dl className="grid gap-3">
      {unmergedFiles.length > 0 && (
        <div>
          <dt className="mb-1 text-meta font-medium text-muted-foreground">
            {t('gitView.conflict.conflictedFiles')} · {unmergedFiles.length}
          </dt>
          <dd className="max-h-40 overflow-y-auto rounded-md border px-2.5 py-1.5 font-mono text-meta">
            {unmergedFiles.slice(0, 200).map((path) => (
              <bdi key={path} className="block truncate" title={path}>
                {revealHiddenCharacters(path)}
              </bdi>
            ))}
          </dd>
        </div>
      )}
      {headInfo && (
        <div>
          <dt className="mb-1 text-meta font-medium text-muted-foreground">{t('gitView.conflict.headInfo')}</dt>
          <dd className="font-mono text-meta wrap-anywhere">
            <bdi>{headInfo}</bdi>
          </dd>
        </div>
      )}
    </dl>
  )
}
