import type { ReactNode } from 'react'
import { useI18n } from '../../i18n/i18n-provider'
import type { Translate } from '../../i18n/translate'
import { Button } from '../../ui/button'
import { openExternalLink } from '../../ui/external-link'
import { Icon } from '../../ui/icons/icon'
import { Spinner } from '../../ui/spinner'
import { useTerminalConnection } from '../sessions/terminal-connection'
import type { TerminalTab } from '../sessions/terminal-store'

type TerminalNoticeProps = {
  tab: TerminalTab
  /** Missing while the terminal needs no new start. */
  onRestart?: () => void
  /** For the command of an action, while it runs. */
  onStop?: () => void
}

/** Says below a terminal why nothing happens in it, and what to do. */
export function TerminalNotice({ tab, onRestart, onStop }: TerminalNoticeProps) {
  const { t } = useI18n()
  const isLost = useTerminalConnection((state) => state.isLost)
  const { address, status } = tab
  if (isLost) {
    return (
      <Bar>
        <Icon name="alert" className="size-4 shrink-0 text-warning" />
        {t('terminalView.connection.lost')}
      </Bar>
    )
  }
  if (onStop) {
    return (
      <Bar>
        <span className="min-w-0 grow truncate">{address ? t('projectActions.serves', { address }) : t('projectActions.state.running')}</span>
        {address && (
          <Button variant="outline" size="xs" onClick={() => void openExternalLink(address)}>
            {t('projectActions.open')}
          </Button>
        )}
        <Button variant="outline" size="xs" disabled={status === 'stopping'} onClick={onStop}>
          {status === 'stopping' && <Spinner />}
          {t('projectActions.stop')}
        </Button>
      </Bar>
    )
  }
  if (!onRestart) return null
  return (
    <Bar>
      <span className="min-w-0 grow">{describeEnd(tab, t)}</span>
      <Button variant="outline" size="xs" onClick={onRestart}>
        {tab.actionId !== null ? t('projectActions.again') : t('terminalView.ended.restart')}
        {tab.actionId === null && <kbd className="text-muted-foreground">↵</kbd>}
      </Button>
    </Bar>
  )
}

function describeEnd({ status, actionId, label: name, exitCode, failure }: TerminalTab, t: Translate): string {
  if (status === 'failed') return [t('terminalView.failed.start'), failure].filter(Boolean).join(' ')
  if (status === 'lost') return t('terminalView.ended.lost')
  if (actionId !== null) return exitCode ? t('projectActions.endedWithCode', { name, code: exitCode }) : t('projectActions.ended', { name })
  return exitCode ? t('terminalView.ended.shellWithCode', { code: exitCode }) : t('terminalView.ended.shell')
}

function Bar({ children }: { children: ReactNode }) {
  return (
    <div role="status" className="flex min-h-9 shrink-0 items-center gap-2 border-t px-3 py-1 text-meta text-muted-foreground">
      {children}
    </div>
  )
}
