import { terminalSocket } from './terminal-connection'
import { getFolderTerminals } from './terminal-store'

/** Empties the scrollback of the terminal in front. What is on the screen stays. */
export function clearTerminal(directory: string): void {
  const { tabs, activeTabId } = getFolderTerminals(directory)
  const terminalId = tabs.find(({ id }) => id === activeTabId)?.terminalId
  if (terminalId) terminalSocket().send({ t: 'clear', s: terminalId })
}
