import { create } from 'zustand'
import { useUIStore } from './ui-store'

// Where the work-status panel is. Beside the chat it stays as the user left it; where the chat needs the whole width it floats
// above, closed at first, and hiding it there says nothing about wider windows.

type WorkStatusView = {
  isFloating: boolean
  isFloatingOpen: boolean
}

export const useWorkStatusView = create<WorkStatusView>()(() => ({ isFloating: true, isFloatingOpen: false }))

export function useIsWorkStatusOpen(): boolean {
  const { isFloating, isFloatingOpen } = useWorkStatusView()
  const isEnabled = useUIStore((state) => state.workStatusPanelEnabled)
  return isFloating ? isFloatingOpen : isEnabled
}

export function toggleWorkStatus(): void {
  const { isFloating, isFloatingOpen } = useWorkStatusView.getState()
  const { workStatusPanelEnabled, setWorkStatusPanelOpen } = useUIStore.getState()
  if (isFloating) useWorkStatusView.setState({ isFloatingOpen: !isFloatingOpen })
  else setWorkStatusPanelOpen(!workStatusPanelEnabled)
}

/** Answers whether it was there. */
export function hideFloatingWorkStatus(): boolean {
  const { isFloating, isFloatingOpen } = useWorkStatusView.getState()
  if (isFloatingOpen) useWorkStatusView.setState({ isFloatingOpen: false })
  return isFloating && isFloatingOpen
}
