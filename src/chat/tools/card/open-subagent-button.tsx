/*
 * Renders the button that leads from a subagent's call to its session, and decides at the press
 * where that session opens. Without a known directory a press does nothing.
 */
import { useI18n } from '../../../i18n/i18n-provider'
import { capitalize } from '../../../lib/capitalize'
import { isVSCodeWebView } from '../../../runtime/platform'
import { useChatDirectory } from '../../../sessions/directories/chat-directory'
import { useChatActions } from '../../../sessions/chat-scope'
import { useContextSurfaceViews } from '../../../shell/context-panel/context-surface-views'
import { useUIStore } from '../../../shell/ui-store'
import { SmallIconButton } from '../../../ui/small-icon-button'

/** Shows the subagent's own session: beside the chat where there is room for that, else in its place. */
export function OpenSubagentButton({ sessionId, agent, isMobile }: { sessionId: string; agent?: string; isMobile: boolean }) {
  const { t } = useI18n()
  const directory = useChatDirectory()
  const { pinned, openSession } = useChatActions()
  const type = agent ? capitalize(agent) : t('chat.modelControls.modeValue.subagent')

  function open(): void {
    if (!directory) return
    // The surfaces are read from the store at the moment of the press, so the button need not
    // render again when the layout changes. A pinned chat, a mobile layout and the VS Code web
    // view each lead to openSession instead.
    const hasPanel = !pinned && !isMobile && !isVSCodeWebView() && useContextSurfaceViews.getState().surfaces.chat !== undefined
    if (!hasPanel) return openSession(sessionId, directory)
    // The key depends on the session id alone, so repeated presses for one subagent name the same
    // tab.
    useUIStore.getState().openContextPanelTab(directory, { mode: 'chat', dedupeKey: `session:${sessionId}`, label: type, readOnly: true })
  }
  return <SmallIconButton icon="external-link" label={t('chat.toolPart.openSubtask', { type })} onPress={open} />
}
