import { useEffect, useLayoutEffect, useRef } from 'react'
import { flushSync } from 'react-dom'
import { useUIStore } from '../ui-store'
import { shortcutActionRegistry, type ShortcutHandler } from './action-registry'
import type { ShortcutActionId } from './actions'

type ShortcutHandlers = Partial<Record<ShortcutActionId, ShortcutHandler>>

/** The palette would lie over what these open. It goes, as when the same is chosen in there. */
const actionsThatLeavePalette = new Set<ShortcutActionId>([
  'focus_input', 'find_in_file', 'search_files', 'new_chat', 'toggle_terminal', 'toggle_terminal_expanded', 'toggle_source_board',
  'open_project_actions', 'open_settings', 'open_help',
])

/** Carries out actions while the calling view is shown. A handler that answers false leaves the key press to others. */
export function useShortcutActions(handlers: ShortcutHandlers): void {
  const latest = useRef(handlers)
  useLayoutEffect(() => {
    latest.current = handlers
  })
  const ids = Object.keys(handlers).join(' ')
  useEffect(() => {
    const releases = (ids.split(' ') as ShortcutActionId[]).map((id) => {
      return shortcutActionRegistry.register(id, (event) => {
        if (actionsThatLeavePalette.has(id)) leavePalette()
        return latest.current[id]?.(event)
      })
    })
    return () => releases.forEach((release) => release())
  }, [ids])
}

/** At once, also when a choice in it has just closed it: what is opened next looks whether a dialog covers it. */
function leavePalette(): void {
  flushSync(() => useUIStore.getState().setCommandPaletteOpen(false))
}
