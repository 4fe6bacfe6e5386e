import type { Composer } from '../chat/composer/composer-types'
import { getOpenMainSurface } from '../shell/ui-state/ui-main-surfaces'
import { useUIStore } from '../shell/ui-store'

/** The composers on screen that can be dictated into. A session can be open in two of them at once. */
export const shownComposers = new Set<Composer>()

let tellFirst = () => {}

/** Enters a composer until the answered function is called. */
export function enterComposer(composer: Composer): () => void {
  shownComposers.add(composer)
  tellFirst()
  return () => void shownComposers.delete(composer)
}

/** Microphones come a moment after the rest of a composer. */
export async function untilComposerShown(): Promise<void> {
  if (shownComposers.size === 0) await new Promise<void>((resolve) => (tellFirst = resolve))
}

export function findCard({ editor }: Composer): HTMLElement | null {
  return editor.current?.getScrollDOM()?.closest('section') ?? null
}

/** Below a page, or below the settings, the chat stays as it is. */
export function isCovered({ target }: Composer): boolean {
  const state = useUIStore.getState()
  return state.isSettingsDialogOpen || (!target.isPinned && getOpenMainSurface(state) !== null)
}
