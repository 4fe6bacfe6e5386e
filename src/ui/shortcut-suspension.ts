import { useLayoutEffect } from 'react'

// Pickers and menus that take the keys for themselves hold back the shortcuts of the whole window while they are open.
// Widgets lie below the shortcut table, so they keep count here, and whoever looks up a shortcut asks first.

/** Counts who holds shortcuts back. Each table of shortcuts has one. */
export function createShortcutSuspension() {
  let holders = 0
  let version = 0
  return {
    /** Holds shortcuts back until the answered function is called. */
    suspend(): () => void {
      holders += 1
      version += 1
      let isHeld = true
      return () => {
        if (!isHeld) return
        isHeld = false
        holders -= 1
        if (holders === 0) version += 1
      }
    },
    isSuspended: (): boolean => holders > 0,
    /** Changes with every suspension and with the end of the last one: a half-typed shortcut from before is void. */
    getVersion: (): number => version,
  }
}

export type ShortcutSuspension = ReturnType<typeof createShortcutSuspension>

/** The suspension of the window's own shortcuts. */
export const shortcutSuspension = createShortcutSuspension()

/** Holds the window's shortcuts back while `isActive`, from before the first frame on. */
export function useShortcutSuspension(isActive: boolean): void {
  useLayoutEffect(() => (isActive ? shortcutSuspension.suspend() : undefined), [isActive])
}
