/*
 * Asks the user before a restart that would break off work. Terminal commands and the titles of
 * sessions at work are put into one list; an empty list means yes without a question.
 */
import { translateNow } from '../../i18n/translate-now'
import { listSessionsAtWork } from '../../sessions/lists/sessions-at-work'
import { listTerminalCommands } from '../../terminal/sessions/terminal-calls'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'

/** The application's own server ends with it. Answers at once where nothing is at work there. */
export async function askBeforeRestart(): Promise<boolean> {
  // If the commands can't be listed, they count as none, so that failure alone doesn't stop the
  // restart.
  const commands = await listTerminalCommands().catch(() => [])
  const titles = listSessionsAtWork().map(({ title }) => title.trim() || translateNow('sessions.sidebar.session.untitled'))
  const atWork = [...commands, ...titles]
  if (atWork.length === 0) return true
  return confirmQuestion.ask({
    title: translateNow('settings.morvalen.desktopNetwork.restart.question'),
    message: [translateNow('settings.morvalen.desktopNetwork.restart.atWork'), ...atWork.map((name) => `• ${name}`)].join('\n'),
    action: translateNow('settings.morvalen.desktopNetwork.actions.saveAndRestart'),
    destructive: true,
  })
}
