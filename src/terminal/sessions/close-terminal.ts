/*
 * Closing goes from the list of running commands to a question, then to the request that ends the
 * terminal. A refusal or an error on the way answers false, the error with a toast as well.
 */
import { formatList } from '../../i18n/format-list'
import type { Translate } from '../../i18n/translate'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { toast } from '../../ui/toast'
import { noteClosedTerminal } from './folder-terminals'
import { endTerminal, listTerminalCommands } from './terminal-calls'
import type { TerminalTab } from './terminal-store'

/** Ends what a tab shows before it is removed, and asks when something runs there. Answers whether that is done. */
export async function endTabTerminal({ terminalId, label, status }: TerminalTab, t: Translate): Promise<boolean> {
  if (terminalId === null) return true
  try {
    // An exited terminal skips the call, and its empty list skips the question.
    const commands = status === 'exited' ? [] : await listTerminalCommands({ id: terminalId })
    const question = {
      title: t('terminalView.close.title', { name: label }),
      message: t('terminalView.close.message', { commands: formatList(commands) }),
      action: t('terminalView.close.confirm'),
      destructive: true,
    }
    if (commands.length > 0 && !(await confirmQuestion.ask(question))) return false
    // Noted before the request, as a list still on its way could bring the tab back.
    noteClosedTerminal(terminalId)
    await endTerminal(terminalId)
    return true
  } catch (error) {
    toast.failure(t('terminalView.close.failed'), error)
    return false
  }
}
