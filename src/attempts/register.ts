/*
 * Enters the prompt for several models into the shell as the module is evaluated, through one
 * register or enter call for each place where it shows. The footer button is imported at once and
 * the picker row is built here; the other entries are loaders that import './views' only when
 * called. The picker row opens nothing itself: it puts a request into the UI store.
 */
import { registerFooterButton } from '../chat/composer/footer/footer-entries'
import { translateNow } from '../i18n/translate-now'
import { enterModelPickerRow } from '../kit/pickers/models/model-picker-rows'
import { randomId } from '../lib/random-id'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { messageActions } from '../shell/chat/message-actions'
import { sessionStrips } from '../shell/chat/session-strips'
import { registerFullPage } from '../shell/layout-views'
import { sessionMenuItems } from '../shell/session-menu'
import { useUIStore } from '../shell/ui-store'
import { registerBackgroundWork, registerWindowDialog } from '../shell/window-parts'
import { ParallelEntry } from './composer/parallel-entry'

// The same prompt for several models at once, and what comes of it.

const views = () => import('./views')

registerFooterButton(ParallelEntry)
registerFullPage('runOverviewKey', { load: async () => (await views()).loadRunOverview() })
registerWindowDialog(async () => (await views()).loadAskModelsDialog())
registerBackgroundWork('main', async () => (await views()).loadAutoFusion())
sessionStrips.enter('attempts', async () => (await views()).loadRunStrip())
sessionMenuItems.enter('attempts', async () => (await views()).loadRunMenuItem())
messageActions.enter('ask-models', async () => (await views()).loadAskModelsAction())
enterModelPickerRow((close) => {
  const { newSessionDraft } = useSessionUiStore.getState()
  // Read with getState at each call, so the row follows the draft as it is then, without a
  // subscription.
  if (!newSessionDraft.open || newSessionDraft.target === 'chat') return null
  const onSelect = () => {
    close()
    // The prompt is empty each time, so the new id is what tells one request from the last.
    useUIStore.setState({ parallelComposerRequest: { id: randomId(), prompt: '' } })
  }
  return { key: 'parallel', icon: 'git-fork', label: translateNow('chat.modelControls.runInParallel'), onSelect }
})
