import { messageActions } from '../shell/chat/message-actions'
import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { registerBackgroundWork, registerWindowDialog } from '../shell/window-parts'

// What notes, plans, goals and schedules add to the main window.

const views = () => import('./views')

registerContextSurface('notes', { load: async () => (await views()).loadNotesPanel() })
registerBackgroundWork('main', async () => (await views()).loadPlanOpenRequests())
registerWindowDialog(async () => (await views()).loadSavePlanDialog())
messageActions.enter('save-plan', async () => (await views()).loadSavePlanAction())
