import { create } from 'zustand'
import { keepKeysAhead } from '../ui/keys-ahead'
import type { ContextSurfaceMode } from './context-panel/context-surfaces'
import { contextPanelDirectoryKey, isSurfaceShown } from './context-panel/context-panel'
import { useUIStore } from './ui-store'

// Only a key or click that asks for a terminal puts the cursor there. One that came by itself would run, as a command, the
// message that somebody is typing.

export const useTerminalFocus = create<{ isWanted: boolean }>()(() => ({ isWanted: false }))

/** Whoever waited longer has turned to something else, and a terminal that came then would take the words from there. */
const longestWait = 5_000

let release: (() => void) | null = null
let patience: ReturnType<typeof setTimeout> | undefined

/**
 * What is typed from now on is for the terminal, also while that is still being fetched. Escape or a press on the page calls it
 * off.
 */
export function askForTerminalFocus(): void {
  settleTerminalFocus()
  release = keepKeysAhead(settleTerminalFocus)
  patience = setTimeout(settleTerminalFocus, longestWait)
  useTerminalFocus.setState({ isWanted: true })
}

/** Called by the terminal that has taken the focus. */
export function settleTerminalFocus(): void {
  clearTimeout(patience)
  useTerminalFocus.setState({ isWanted: false })
  release?.()
  release = null
}

/** What a button or key of a surface does: shows it, or closes its zone when it is shown already. */
export function toggleSurface(directory: string, mode: ContextSurfaceMode): void {
  useUIStore.getState().openContextSurface(directory, mode)
  const { contextPanelByDirectory, contextSurfaceZones } = useUIStore.getState()
  if (mode !== 'terminal') return
  if (isSurfaceShown(contextPanelByDirectory[contextPanelDirectoryKey(directory)], contextSurfaceZones, mode)) askForTerminalFocus()
}
