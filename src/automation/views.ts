/*
 * Gives access to the panels, dialogs and other parts of this room through functions that import
 * their module when called, and enters three commands into the palette. The commands are
 * registered as a side effect of importing this module, so it has to be imported before they can
 * show up. Their actions go through the UI store or openNotes and don't call the loaders here.
 */
import { getChatDirectory } from '../sessions/directories/chat-directory'
import { enterPaletteCommands } from '../shell/palette-commands'
import { useUIStore } from '../shell/ui-store'
import { openNotes } from './notes/open-notes'

// Where the parts of this room come from, and what it offers in the palette. The window's start needs none of it.

export const loadNotesPanel = () => import('./notes/notes-panel').then((module) => module.NotesPanel)
export const loadPlanOpenRequests = () => import('./plans/plan-open-requests').then((module) => module.PlanOpenRequests)
export const loadRemovedByAgents = () => import('./notes/removed-by-agents').then((module) => module.RemovedByAgents)
export const loadSavePlanDialog = () => import('./plans/save-plan-dialog').then((module) => module.SavePlanDialog)
/**
 * Resolves to a hook, not a component. Whoever uses it must call it in the same order on each
 * render, so the module has to be there before that component mounts.
 */
export const loadSavePlanAction = () => import('./plans/use-save-plan-action').then((module) => module.useSavePlanAction)
export const loadSaveNoteButton = () => import('./notes/save-note-button').then((module) => module.SaveNoteButton)
export const loadSchedulesPage = () => import('./schedules/schedules-page').then((module) => module.SchedulesPage)
export const loadGoalDialog = () => import('./goals/goal-dialog').then((module) => module.GoalDialog)
export const loadGoalStrip = () => import('./goals/goal-strip').then((module) => module.GoalStrip)
export const loadKnowledgeSection = () => import('./context/knowledge-section').then((module) => module.knowledgeSection)
export const loadGoalStatusRow = () => import('./goals/goal-status-row').then((module) => module.GoalStatusRow)

/**
 * A function, so that the directory is looked up when asked and not once at import. An empty one
 * counts as none.
 */
const isOffered = () => Boolean(getChatDirectory())

enterPaletteCommands('notes', [
  {
    id: 'open-schedules',
    title: (t) => t('sessions.scheduledTasks.dialog.title'),
    icon: 'calendar-schedule',
    isSecondary: true,
    // Runs outside of a component, where the store's hook can't be used, hence getState.
    run: () => useUIStore.getState().setScheduledTasksDialogOpen(true),
  },
  {
    id: 'open-notes',
    title: (t) => t('commandPalette.item.openNotes'),
    icon: 'sticky-note',
    isSecondary: true,
    isOffered,
    run: () => openNotes('notes'),
  },
  {
    id: 'open-todos',
    title: (t) => t('commandPalette.item.openTodos'),
    icon: 'list-check-2',
    isSecondary: true,
    isOffered,
    run: () => openNotes('todos'),
  },
])
