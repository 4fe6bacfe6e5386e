/*
 * Fills the empty chat area with a dimmed logo and one line of text. While the global sync state
 * holds an error, that line turns into a notice in the error colour, with an explanation of the
 * error beneath it.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { explainFailure } from '../../sessions/describe-failure'
import { useGlobalSyncState } from '../../sync/global-sync-state'
import { AnimatedLogo } from '../../ui/icons/animated-logo'

export function ChatEmptyState() {
  const { t } = useI18n()
  const error = useGlobalSyncState((state) => state.error)
  return (
    <div className="flex h-full min-h-0 flex-1 flex-col items-center justify-center gap-1 px-6 text-center text-muted-foreground">
      <AnimatedLogo width={140} height={140} className="mb-3 opacity-20" />
      <p className={error && 'font-medium text-destructive'}>
        {t(error ? 'chat.emptyState.opencodeUnreachable' : 'chat.emptyState.startNewChat')}
      </p>
      {error && (
        <p dir="auto" className="max-w-md wrap-anywhere">
          {explainFailure(error)}
        </p>
      )}
    </div>
  )
}
