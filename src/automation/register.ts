/*
 * Importing this module is what runs it: each call enters a page, panel, dialog, strip, button or
 * background task in a registry of the shell. Nearly all are entered as functions that import the
 * views when called, so start-up need not wait for their code.
 */
import { registerFooterButton } from '../chat/composer/footer/footer-entries'
import { messageActions } from '../shell/chat/message-actions'
import { selectionButtons } from '../shell/chat/selection-buttons'
import { sessionStrips } from '../shell/chat/session-strips'
import { sessionStatusRows, workStatusParts } from '../shell/chat/work-status-parts'
import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { registerFullPage } from '../shell/layout-views'
import { registerBackgroundWork, registerWindowDialog } from '../shell/window-parts'
import { GoalPlace } from './goals/goal-place'

// What notes, plans, goals and schedules add to the main window.

const views = () => import('./views')

// The loaders can share `views` freely, because a module that is imported dynamically more than
// once is evaluated only once.
registerFullPage('isScheduledTasksDialogOpen', { load: async () => (await views()).loadSchedulesPage() })
registerContextSurface('notes', { load: async () => (await views()).loadNotesPanel() })
registerBackgroundWork('main', async () => (await views()).loadPlanOpenRequests())
registerBackgroundWork('main', async () => (await views()).loadRemovedByAgents())
registerWindowDialog(async () => (await views()).loadSavePlanDialog())
messageActions.enter('save-plan', async () => (await views()).loadSavePlanAction())
// The exception: it is passed as it is, so its module is loaded together with this one.
registerFooterButton(GoalPlace)
registerWindowDialog(async () => (await views()).loadGoalDialog())
sessionStrips.enter('goal', async () => (await views()).loadGoalStrip())
sessionStatusRows.enter('goal', async () => (await views()).loadGoalStatusRow())
workStatusParts.enter('contextSources', async () => (await views()).loadKnowledgeSection())
selectionButtons.enter('save-note', async () => (await views()).loadSaveNoteButton())
