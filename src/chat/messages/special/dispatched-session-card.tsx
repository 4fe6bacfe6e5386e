/*
 * Shows the outcome of another session with a button that opens it. The state of the report
 * selects word and icon, and the answer, if there is one, is folded behind that title. Without an
 * answer the same title and button are put side by side.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { openSessionTarget } from '../../../sessions/open-session-target'
import type { SyntheticSessionReport } from '../../../sessions/metadata/synthetic-session-report'
import { Button } from '../../../ui/button'
import { Icon } from '../../../ui/icons/icon'
import { CollapsibleTrace, longTrace, TraceTitle } from '../parts/collapsible-trace'

/**
 * The word completes a translation key: `error` gives `failed`, or `failedUntitled` for a session
 * without a name. A new state needs an entry here and both texts.
 */
const outcomes = {
  completed: { word: 'completed', icon: 'checkbox-circle' },
  error: { word: 'failed', icon: 'error-warning', iconClassName: 'text-error' },
  cancelled: { word: 'cancelled', icon: 'stop-circle' },
} as const

/** How a session has ended that the agent started beside this one. */
export function DispatchedSessionCard({ messageId, result }: { messageId: string; result: SyntheticSessionReport }) {
  const { t } = useI18n()
  // What remains after taking out the word is exactly what the title's icon needs, including a
  // colour where there is one.
  const { word, ...icon } = outcomes[result.state]
  // A title of blank space becomes an empty string and takes the untitled wording.
  const name = result.title?.trim()
  const look = { ...icon, title: name ? t(`chat.dispatchedSession.${word}`, { title: name }) : t(`chat.dispatchedSession.${word}Untitled`) }
  const labels = { expandLabel: t('chat.dispatchedSession.showAnswer'), collapseLabel: t('chat.dispatchedSession.hideAnswer') }
  const open = (
    <Button variant="outline" size="xs" onClick={() => void openSessionTarget(result.sessionID)}>
      <Icon name="external-link" className="size-3.5" />
      {t('chat.dispatchedSession.open')}
    </Button>
  )
  // A session that was stopped may have said nothing, and has ended all the same.
  if (!result.output.trim())
    return (
      <div className="flex items-center gap-3">
        <TraceTitle {...look} />
        {open}
      </div>
    )
  // The output isn't blank here, which matters: the trace draws nothing for a blank text, and
  // outcome and button would vanish with it. As nothing streams, it starts closed unless the user
  // has opened it before.
  return <CollapsibleTrace text={result.output} blockId={messageId} presentation={{ ...look, ...labels, ...longTrace }} actions={open} />
}
