import { notEnded } from '../../contract/terminal'
import { normalizePath } from '../../lib/paths'
import { captureRuntime } from '../../runtime/runtime-guard'
import { explainFailure } from '../../sessions/describe-failure'
import { noteClosedTerminal } from './folder-terminals'
import { createTerminal, endTerminal, newTerminalId } from './terminal-calls'
import { changeTab, findTerminalTab } from './terminal-store'

/** Gives a tab a shell, in the place of one that has ended. */
export async function startShell(directory: string, tabId: string, size: { cols: number; rows: number }): Promise<void> {
  const runtime = captureRuntime()
  const { status, terminalId } = findTerminalTab(directory, tabId) ?? {}
  // Two windows that bring back the same tab get one shell.
  const id = (status === 'new' && terminalId) || newTerminalId()
  changeTab(directory, tabId, { terminalId: id, status: 'starting', ...notEnded, failure: undefined })
  try {
    const terminal = await createTerminal({ id, cwd: normalizePath(directory), ...size })
    if (!runtime.isCurrent()) return
    if (findTerminalTab(directory, tabId)?.terminalId === id) {
      changeTab(directory, tabId, { status: terminal.status })
      // The shell had ended before the page was loaded.
      if (terminal.status === 'exited' && terminalId === id) await startShell(directory, tabId, size)
      return
    }
    // The tab was closed meanwhile.
    noteClosedTerminal(id)
    await endTerminal(id)
  } catch (error) {
    if (runtime.isCurrent()) changeTab(directory, tabId, { terminalId: null, status: 'failed', failure: explainFailure(error) })
  }
}
