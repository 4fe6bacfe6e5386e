import { useEffect, useLayoutEffect, useRef } from 'react'
import { shortcutActionRegistry, type ShortcutHandler } from './action-registry'
import type { ShortcutActionId } from './actions'

type ShortcutHandlers = Partial<Record<ShortcutActionId, ShortcutHandler>>

/** Carries out actions while the calling view is shown. A handler that answers false leaves the key press to others. */
export function useShortcutActions(handlers: ShortcutHandlers): void {
  const latest = useRef(handlers)
  useLayoutEffect(() => {
    latest.current = handlers
  })
  const ids = Object.keys(handlers).join(' ')
  useEffect(() => {
    const releases = (ids.split(' ').filter(Boolean) as ShortcutActionId[]).map((id) => {
      return shortcutActionRegistry.register(id, (event) => latest.current[id]?.(event))
    })
    return () => releases.forEach((release) => release())
  }, [ids])
}
