/*
 * Importing this module is what plugs the chat into the main window: it runs for its side effects
 * and exports nothing. The views go to their registries as loaders, so the code behind an
 * `import()` is fetched when a loader is called and not with this module. The message reveal and
 * the forgetting of sessions are handed over as plain functions, since they have no view to wait
 * for.
 */
import { identityOfDraftKey, loadPersistedDrafts } from '../sessions/drafts/composer-drafts'
import { enterMessageReveal } from '../sessions/open-session-target'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { sessionIdOfTab } from '../shell/context-panel/context-panel-tabs'
import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { sessionStrips } from '../shell/chat/session-strips'
import { registerChat, registerWorkStatus } from '../shell/layout-views'
import { enterMessageSearch } from '../shell/message-search'
import { fullEditor } from '../kit/editor/full-editor'
import { useUIStore } from '../shell/ui-store'
import { registerSessionForgetting } from '../sync/forget-session'
import { lateModule } from '../ui/late-module'
import { shortcutActionRegistry } from '../shell/shortcuts/action-registry'
import { loadFloatingPanels, loadHintStrips, loadTranscript, loadWorkStatus } from './session-views'
import { revealSessionMessage } from './transcript/reveal-message'

// What the chat adds to the main window.

const loadChatPane = () => import('./transcript/session-chat-pane').then((module) => module.SessionChatPane)

/** A text that was left in the composer shows with its chips from the first picture on. */
async function loadMainChat() {
  const sessionId = useSessionUiStore.getState().currentSessionId
  // Only the session in a draft's key is compared, so a draft of the current session counts
  // whatever else its key tells.
  const hasText = Object.keys(loadPersistedDrafts().drafts).some((key) => identityOfDraftKey(key).sessionId === sessionId)
  // Both downloads run side by side. Without a draft `hasText` is false, which `Promise.all`
  // passes through as a value, so the pane waits for nothing more; `[0]` picks the pane out of the
  // pair.
  return (await Promise.all([loadChatPane(), hasText && fullEditor.load()]))[0]
}

registerChat({ load: loadMainChat, sessionViews: [loadTranscript, loadFloatingPanels, loadHintStrips] })
registerWorkStatus({ load: loadWorkStatus })
sessionStrips.enter('chat', () => import('./strips/session-strips').then((module) => module.ChatStrips))
registerContextSurface('chat', {
  load: loadChatPane,
  // A tab that names no target directory belongs to the directory whose panel it stands in.
  props: ({ directory, tab, visible }) => ({
    active: visible,
    readOnly: tab.readOnly,
    pinnedSession: { sessionId: sessionIdOfTab(tab), directory: tab.targetDirectory ?? directory },
  }),
})
registerSessionForgetting('panel-tabs', ({ sessionId }) => {
  const { contextPanelByDirectory, closeContextPanelTabs } = useUIStore.getState()
  // The same session may have tabs in the panels of several directories, so all of them are gone
  // through.
  for (const [directory, { tabs }] of Object.entries(contextPanelByDirectory)) {
    // An empty array adds nothing to a `flatMap`, so this filters and maps in one go.
    const ids = tabs.flatMap((tab) => (sessionIdOfTab(tab) === sessionId ? tab.id : []))
    if (ids.length > 0) closeContextPanelTabs(directory, ids)
  }
})
enterMessageReveal(revealSessionMessage)
shortcutActionRegistry.register('add_selection_to_chat', () => {
  void import('./quotes/add-selection-to-chat').then((module) => module.addSelectionToChat({ focusWhenEmpty: false }))
})
// Nobody searches before the start is over.
lateModule(() => import('./search/search-messages').then((module) => enterMessageSearch(module.messageSearch)))
