import { translateNow } from '../../i18n/translate-now'
import { confirmQuestion } from '../../ui/dialogs/confirm-question'
import { useUIStore } from '../ui-store'
import type { ContextSurfaceMode, ContextZone } from './context-surfaces'

/** Puts a surface with all its tabs into another zone. Answers whether it went. */
export async function dockSurface(mode: ContextSurfaceMode, zone: ContextZone): Promise<boolean> {
  if (wouldRestartPage(mode)) {
    const isWanted = await confirmQuestion.ask({
      title: translateNow('contextPanel.moveRunningPage.title'),
      message: translateNow('contextPanel.moveRunningPage.message'),
      action: translateNow('contextPanel.moveRunningPage.action'),
    })
    if (!isWanted) return false
  }
  useUIStore.getState().moveContextSurfaceToZone(mode, zone)
  return true
}

/** Browsers without `moveBefore` begin a page anew when its frame moves, and what it held is gone. */
export function wouldRestartPage(mode: ContextSurfaceMode): boolean {
  return (
    !('moveBefore' in Element.prototype) &&
    document.querySelector(`[data-surface-body="${mode}"] iframe[sandbox~="allow-scripts"]`) !== null
  )
}
