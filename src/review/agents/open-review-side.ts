/*
 * Brings one side of a review on screen, either as the current chat or as a tab in the context
 * panel beside it. The original session always becomes the current chat; the reviewer does so only
 * where the panel can't hold a chat.
 */
import { translateNow } from '../../i18n/translate-now'
import { isVSCodeWebView } from '../../runtime/platform'
import { setCurrentSession } from '../../sessions/current-session'
import { useContextSurfaceViews } from '../../shell/context-panel/context-surface-views'
import { showChat } from '../../shell/show-chat'
import { useUIStore } from '../../shell/ui-store'
import type { AutoReviewRun } from './auto-review-store'

/** Shows one of the two sessions: the reviewer beside the chat, where there is room for that. There its questions can be answered. */
export function openReviewSide({ directory, originalSessionID, reviewSessionID }: AutoReviewRun, side: 'original' | 'review'): void {
  if (side === 'original') return show(originalSessionID, directory)
  // All three must hold: no mobile layout, no VS Code webview, and a view registered for the
  // "chat" surface.
  const hasPanel = !useUIStore.getState().isMobile && !isVSCodeWebView() && useContextSurfaceViews.getState().surfaces.chat !== undefined
  if (!hasPanel) return show(reviewSessionID, directory)
  // The key contains the reviewer's id, so tabs of different reviewers stay apart.
  useUIStore.getState().openContextPanelTab(directory, {
    mode: 'chat',
    dedupeKey: `session:${reviewSessionID}`,
    label: translateNow('chat.autoReview.reviewSessionLabel'),
    targetDirectory: directory,
  })
}

function show(sessionId: string, directory: string): void {
  showChat()
  setCurrentSession(sessionId, directory)
}
