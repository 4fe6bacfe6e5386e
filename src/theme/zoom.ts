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

  const { size, setSize, step, initial, smallest, largest } = findZoomTarget(focused)
  if (command === 'zoom-reset') return setSize(initial)
  const wanted = size + (command === 'zoom-in' ? step : -step)
  setSize(Math.min(largest, Math.max(smallest, wanted)))
}

const pixels = { step: 1, smallest: 6, largest: 48 }
const percent = { step: 10, smallest: 50, largest: 300 }

function findZoomTarget(focused: Element | null) {
  const store = useUIStore.getState()
  if (isTerminalElement(focused)) {
    return { ...pixels, size: store.terminalFontSize, setSize: store.setTerminalFontSize, initial: 14 }
  }
  // The composer is an editor, too, but grows with the interface.
  if (focused?.closest('.cm-editor, .mv-surface-code, .mv-file-preview') && !focused.closest('[data-chat-input="true"]')) {
    return { ...pixels, size: store.editorFontSize, setSize: store.setEditorFontSize, initial: 13 }
  }
  return { ...percent, size: store.fontSize, setSize: store.setFontSize, initial: 100 }
}
