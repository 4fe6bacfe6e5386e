/*
 * Turns the state of an action's run into a small sign: a spinner while it starts or stops, a dot
 * while it runs, a warning after a failure.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import type { TerminalTab } from '../sessions/terminal-store'
import { hasRunFailed } from './run-failure'

/** How it stands with an action; nothing for one that has done what it should. */
export function RunStateIcon({ run }: { run: TerminalTab | undefined }) {
  const { t } = useI18n()
  if (!run) return null
  const { status } = run
  if (status === 'starting' || status === 'stopping') return <Spinner className="size-3.5" />
  if (status === 'running')
    return <span role="img" aria-label={t('projectActions.state.running')} className="size-2 rounded-full bg-success" />
  // `failed` is what a start that went wrong leaves behind; a run that ended is judged by its exit
  // code and signal.
  if (status !== 'failed' && !hasRunFailed(run)) return null
  return <Icon name="error-warning" aria-label={t('projectActions.state.failed')} className="size-3.5 text-error" />
}
