/** Whether an element belongs to a terminal. Keys typed there are the terminal's before they are a shortcut. */
export function isTerminalElement(element: Element | null): boolean {
  return element?.closest('[data-terminal-owner], [data-terminal-hidden-input="true"]') != null
}
