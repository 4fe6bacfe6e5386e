import { enterMessageReveal } from '../sessions/open-session-target'
import { sessionIdOfTab } from '../shell/context-panel-tabs'
import { registerContextSurface } from '../shell/context-surface-views'
import { registerChat } from '../shell/layout-views'
import { enterMessageSearch } from '../shell/message-search'
import { messageSearch } from './search/search-messages'
import { shortcutActionRegistry } from '../shell/shortcuts/action-registry'
import { loadFloatingPanels, loadTranscript } from './session-views'
import { revealSessionMessage } from './transcript/reveal-message'

// What the chat adds to the main window.

const loadChatPane = () => import('./transcript/session-chat-pane').then((module) => module.SessionChatPane)

registerChat({ load: loadChatPane, sessionViews: [loadTranscript, loadFloatingPanels] })
registerContextSurface('chat', {
  load: loadChatPane,
  props: ({ directory, tab, visible }) => ({
    active: visible,
    readOnly: tab.readOnly,
    pinnedSession: { sessionId: sessionIdOfTab(tab), directory: tab.targetDirectory ?? directory },
  }),
})
enterMessageReveal(revealSessionMessage)
shortcutActionRegistry.register('add_selection_to_chat', () => {
  void import('./quotes/add-selection-to-chat').then((module) => module.addSelectionToChat({ focusWhenEmpty: false }))
})
enterMessageSearch(messageSearch)
