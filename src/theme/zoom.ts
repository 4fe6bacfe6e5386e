import { settings } from '../contract/settings'
import { useUIStore } from '../shell/ui-store'
import { isTerminalElement } from '../ui/terminal-element'

/** Sent by a shell's menu with the command as its detail. */
const zoomEvent = 'morvalen:zoom'

export function installZoomCommands(): () => void {
  window.addEventListener(zoomEvent, handleZoomCommand)
  return () => window.removeEventListener(zoomEvent, handleZoomCommand)
}

/** Changes the size of what has the focus: terminal, file editor, else the whole interface. */
export function handleZoomCommand(event: Event): void {
  const command: unknown = event instanceof CustomEvent ? event.detail : null
  if (command !== 'zoom-in' && command !== 'zoom-out' && command !== 'zoom-reset') return
  const focused = document.activeElement
  // An embedded page zooms itself.
  if (focused?.closest('webview')) return

  const { size, setSize, step, initial } = findZoomTarget(focused)
  if (command === 'zoom-reset') setSize(initial)
  else setSize(size + (command === 'zoom-in' ? step : -step))
}

function findZoomTarget(focused: Element | null) {
  const store = useUIStore.getState()
  if (isTerminalElement(focused)) {
    return { size: store.terminalFontSize, setSize: store.setTerminalFontSize, step: 1, initial: settings.terminalFontSize.initial }
  }
  // The composer is an editor, too, but grows with the interface.
  if (focused?.closest('.cm-editor, .mv-surface-code, .mv-file-preview') && !focused.closest('[data-chat-input="true"]')) {
    return { size: store.editorFontSize, setSize: store.setEditorFontSize, step: 1, initial: settings.editorFontSize.initial }
  }
  return { size: store.fontSize, setSize: store.setFontSize, step: 10, initial: settings.fontSize.initial }
}
