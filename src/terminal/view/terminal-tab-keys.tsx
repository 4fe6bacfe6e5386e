/*
 * Draws nothing and binds the tab shortcuts of one folder. Their actions run only if the key was
 * pressed within a terminal element; otherwise the handler answers false.
 */
import { askForFocus } from '../../shell/awaited-focus'
import { useShortcutActions } from '../../shell/shortcuts/use-shortcut-actions'
import { isTerminalElement } from '../../ui/terminal-element'
import { clearTerminal } from '../sessions/clear-terminal'
import { getFolderTerminals, setActiveTab } from '../sessions/terminal-store'

/** For whoever works in a terminal: elsewhere these keys change text. */
export function TerminalTabKeys({ directory, onAdd }: { directory: string; onAdd: () => void }) {
  const inTerminal = (act: () => void) => (event: KeyboardEvent) => {
    if (!(event.target instanceof Element) || !isTerminalElement(event.target)) return false
    act()
  }
  const step = (way: -1 | 1) => {
    // Read at the key press, so the step starts from the tabs as they are then.
    const { tabs, activeTabId } = getFolderTerminals(directory)
    const place = tabs.findIndex(({ id }) => id === activeTabId)
    // Goes round at both ends. With three tabs, 2 + 1 gives 3 % 3 = 0, the first; 0 - 1 gives -1,
    // which at() takes as the last. Without tabs next is undefined.
    const next = tabs.at((place + way) % tabs.length)
    if (!next || next.id === activeTabId) return
    setActiveTab(directory, next.id)
    askForFocus('terminal')
  }
  useShortcutActions({
    new_terminal: inTerminal(onAdd),
    clear_terminal: inTerminal(() => clearTerminal(directory)),
    previous_terminal: inTerminal(() => step(-1)),
    next_terminal: inTerminal(() => step(1)),
  })
  return null
}
