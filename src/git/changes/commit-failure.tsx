/*
 * Shows why a commit failed, in an alert with the text as it came and a button that dismisses it.
 * For the code `locked` there is a second button, which asks for confirmation and then has git's
 * lock removed. Once that has worked, the same callback that dismisses the alert runs.
 */
import type { GitFailureCode } from '../../contract/git-changes'
import { useI18n } from '../../i18n/i18n-provider'
import { translateNow } from '../../i18n/translate-now'
import { Button } from '../../ui/button'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { IconButton } from '../../ui/icon-button'
import { toast } from '../../ui/toast'
import { removeGitLock } from '../api/changes-api'

type CommitFailureProps = { directory: string; failure: { text: string; code?: GitFailureCode }; onDismiss: () => void }

/** What git or one of its hooks said, and the way out where there is one. */
export function CommitFailure({ directory, failure: { text, code }, onDismiss }: CommitFailureProps) {
  const { t } = useI18n()
  return (
    <div role="alert" className="flex flex-col gap-2 rounded-md border border-error-border bg-error-background p-2">
      <div className="flex items-start gap-2">
        <p className="max-h-50 min-w-0 flex-1 overflow-auto font-mono text-meta wrap-anywhere whitespace-pre-wrap">
          <bdi>{text}</bdi>
        </p>
        <IconButton icon="close" label={t('gitView.commit.dismiss')} className="-m-1 size-6" onClick={onDismiss} />
      </div>
      {code === 'locked' && (
        <Button size="sm" variant="outline" className="self-start" onClick={() => void removeLock(directory, onDismiss)}>
          {t('gitView.commit.unlock')}
        </Button>
      )}
    </div>
  )
}

/**
 * Declining the question leaves everything as it was. A refused removal ends in a toast and leaves
 * the alert with its button, so that it can be tried again. `showFailure` is the second argument
 * of `then`, so it hears of the removal's failure, not of one thrown by `onRemoved`.
 */
async function removeLock(directory: string, onRemoved: () => void): Promise<void> {
  const isMeant = await confirmQuestion.ask({
    title: translateNow('gitView.commit.unlockTitle'),
    message: translateNow('gitView.commit.unlockMessage'),
    action: translateNow('gitView.commit.unlock'),
  })
  if (isMeant) await removeGitLock(directory).then(onRemoved, showFailure)
}

function showFailure(error: unknown): void {
  toast.failure(translateNow('gitView.commit.failed'), error)
}
