import { create } from 'zustand'
import { registerRuntimeReset } from '../../runtime/switch-reset'

/** An isolated space, as far as it tells which project the chats in it belong to. */
export type SessionSpace = { id: string; name: string; projectDirectory: string; directory: string }

export const useSessionSpaces = create<{ spaces: readonly SessionSpace[] }>(() => ({ spaces: [] }))

registerRuntimeReset('space-caches', () => useSessionSpaces.setState({ spaces: [] }))

/** Whoever reads the list of spaces enters them. Nothing is drawn anew while they stay the same. */
export function enterSessionSpaces(spaces: readonly SessionSpace[]): void {
  if (JSON.stringify(spaces) !== JSON.stringify(useSessionSpaces.getState().spaces)) useSessionSpaces.setState({ spaces })
}
