import type { Translate } from '../../i18n/translate'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { noteClosedTerminal } from './folder-terminals'
import { endTerminal, listTerminalCommands } from './terminal-calls'
import { removeTab, type TerminalTab } from './terminal-store'

/** Asks when something runs in the terminal. Answers whether it is closed. */
export async function closeTerminalTab(directory: string, tab: TerminalTab, t: Translate): Promise<boolean> {
  const { terminalId, label } = tab
  if (terminalId === null) {
    removeTab(directory, tab.id)
    return true
  }
  try {
    const commands = tab.status === 'exited' ? [] : await listTerminalCommands({ id: terminalId })
    const question = {
      title: t('terminalView.close.title', { name: label }),
      message: t('terminalView.close.message', { commands: commands.join(', ') }),
      action: t('terminalView.close.confirm'),
      destructive: true,
    }
    if (commands.length > 0 && !(await confirmQuestion.ask(question))) return false
    noteClosedTerminal(terminalId)
    await endTerminal(terminalId)
    removeTab(directory, tab.id)
    return true
  } catch (error) {
    toast.failure(t('terminalView.close.failed'), error)
    return false
  }
}
