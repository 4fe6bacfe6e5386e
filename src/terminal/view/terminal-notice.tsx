/*
 * Chooses the one notice that stands below a terminal. A lost connection goes before everything,
 * then comes a command that can be stopped, then a terminal that can be started again; otherwise
 * nothing is drawn. The caller steers the last two by the callbacks it passes, while the tab
 * supplies the address, the status and the way it ended.
 */
import { useI18n } from '../../i18n/i18n-provider'
import { joinSentences } from '../../i18n/join-sentences'
import type { Translate } from '../../i18n/translate'
import { lacksSockets } from '../../runtime/endpoint'
import { Button } from '../../ui/button'
import { findFirstHalf } from '../../ui/double-click'
import { PanelNotice } from '../../ui/panel-notice'
import { Spinner } from '../../ui/spinner'
import { openServedPage } from '../actions/open-served-page'
import { useTerminalConnection } from '../sessions/terminal-connection'
import type { TerminalTab } from '../sessions/terminal-store'

type TerminalNoticeProps = {
  directory: string
  tab: TerminalTab
  /** Missing while the terminal needs no new start. */
  onRestart?: () => void
  /** For the command of an action, while it runs. */
  onStop?: () => void
}

/** Says below a terminal why nothing happens in it, and what to do. */
export function TerminalNotice({ directory, tab, onRestart, onStop }: TerminalNoticeProps) {
  const { t } = useI18n()
  const isLost = useTerminalConnection((state) => state.isLost)
  const { address, status } = tab
  // Returning here also takes away the stop and restart buttons for as long as the connection is
  // lost.
  if (isLost)
    return (
      <PanelNotice role="status" side="bottom" tone="warning">
        {t(`terminalView.connection.${lacksSockets() ? 'needsLocalServer' : 'lost'}`)}
      </PanelNotice>
    )
  // Checked before onRestart, so if both were given, only stopping would be offered.
  if (onStop) {
    // The page can be opened once the tab has an address. Stop is disabled while the status is
    // stopping, and a click for which findFirstHalf finds something doesn't reach onStop.
    const actions = (
      <>
        {address && (
          <Button variant="outline" size="xs" onClick={() => openServedPage(address, directory)}>
            {t('projectActions.open')}
          </Button>
        )}
        <Button variant="outline" size="xs" disabled={status === 'stopping'} onClick={(event) => !findFirstHalf(event) && onStop()}>
          {status === 'stopping' && <Spinner />}
          {t('projectActions.stop')}
        </Button>
      </>
    )
    return (
      <PanelNotice role="status" side="bottom" actions={actions}>
        {address ? t('projectActions.serves', { address }) : t('projectActions.state.running')}
      </PanelNotice>
    )
  }
  if (!onRestart) return null
  // The key is shown for shells only: in the pane Enter can start a shell again, but not an
  // action.
  const restart = (
    <Button variant="outline" size="xs" onClick={(event) => !findFirstHalf(event) && onRestart()}>
      {tab.actionId !== null ? t('projectActions.again') : t('terminalView.ended.restart')}
      {tab.actionId === null && <kbd className="text-muted-foreground">↵</kbd>}
    </Button>
  )
  return (
    <PanelNotice role="status" side="bottom" actions={restart}>
      {describeEnd(tab, t)}
    </PanelNotice>
  )
}

/**
 * Failed and lost are answered first, so an exit code or signal on such a tab is not mentioned.
 */
function describeEnd({ status, actionId, label: name, exitCode, signal, isStopped, failure }: TerminalTab, t: Translate): string {
  if (status === 'failed') return joinSentences([t('terminalView.failed.start'), failure])
  if (status === 'lost') return t('terminalView.ended.lost')
  const isRun = actionId !== null
  // A signal is named only if the terminal was not stopped. A stopped run with a signal and a code
  // goes on to the plain sentence that it ended.
  if (signal && !isStopped)
    return isRun ? t('projectActions.endedBySignal', { name, signal }) : t('terminalView.ended.shellBySignal', { signal })
  if (isRun)
    return exitCode && !isStopped ? t('projectActions.endedWithCode', { name, code: exitCode }) : t('projectActions.ended', { name })
  // A shell's code is told even after a stop; 0 counts as a plain end.
  return exitCode ? t('terminalView.ended.shellWithCode', { code: exitCode }) : t('terminalView.ended.shell')
}
