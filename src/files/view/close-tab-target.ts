import { invokeDesktopCommand } from '../../runtime/desktop-bridge'
import { isDesktopShell } from '../../runtime/platform'

// The desktop shell's key for closing a window closes what is open in it first.

type Handler = () => void

/** The last one has the key. */
const handlers: Handler[] = []
let isListening = false

/** Answers how to take the handler out again. */
export function registerCloseTabHandler(handler: Handler): () => void {
  if (!isListening) window.addEventListener('morvalen:close-tab', () => handlers.at(-1)?.())
  isListening = true
  handlers.push(handler)
  tellShell()
  return () => {
    const index = handlers.lastIndexOf(handler)
    if (index < 0) return
    handlers.splice(index, 1)
    tellShell()
  }
}

function tellShell(): void {
  if (!isDesktopShell()) return
  invokeDesktopCommand('desktop_set_close_tab_target', { active: handlers.length > 0 }).catch((error: unknown) => {
    console.warn('The desktop shell does not know what its key for closing is for:', error)
  })
}
