import { writeText } from '../../runtime/browser-storage'
import { useSessionUiStore } from '../session-ui-store'
import { runtimeMemoryKey } from '../worktrees/persisted-worktrees'
import { type SessionSpace, spacesStorageKey, useSessionSpaces } from './session-spaces'

/** Whoever reads the list of spaces enters them. Nothing is drawn anew while they stay the same. */
export function enterSessionSpaces(spaces: readonly SessionSpace[]): void {
  if (JSON.stringify(spaces) === JSON.stringify(useSessionSpaces.getState().spaces)) return
  useSessionSpaces.setState({ spaces })
  // Whoever shows which project a folder belongs to listens to these lists.
  useSessionUiStore.setState(({ availableWorktreesByProject: lists }) => ({ availableWorktreesByProject: new Map(lists) }))
  writeText(spacesStorageKey, JSON.stringify({ runtimeKey: runtimeMemoryKey(), spaces }))
}
