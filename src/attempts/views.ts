/*
 * Ties each view to a dynamic import that resolves to one named export, so a module is fetched
 * when its loader is first called. Evaluating this module also enters the palette command, which
 * is therefore missing until somebody has imported it. Running the command prepares a draft and
 * then puts a request into the UI store.
 */
import { randomId } from '../lib/random-id'
import { openNewSessionDraft } from '../sessions/drafts/session-draft'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { useSessionUiStore } from '../sessions/session-ui-store'
import { enterPaletteCommands } from '../shell/palette-commands'
import { shortcutActionRegistry } from '../shell/shortcuts/action-registry'
import { useUIStore } from '../shell/ui-store'

// Where the views of this room come from. The first screen knows only this file, which keeps its own script short.

export const loadRunOverview = () => import('./overview/run-overview').then((module) => module.RunOverview)
export const loadAskModelsDialog = () => import('./actions/ask-models-dialog').then((module) => module.AskModelsDialog)
export const loadAutoFusion = () => import('./fusion/auto-fusion').then((module) => module.AutoFusion)
export const loadRunStrip = () => import('./overview/run-strip').then((module) => module.RunStrip)
export const loadRunMenuItem = () => import('./overview/run-menu-item').then((module) => module.RunMenuItem)
export const loadAskModelsAction = () => import('./actions/use-ask-models-action').then((module) => module.useAskModelsAction)

enterPaletteCommands('attempts', [
  {
    id: 'open-multi-run',
    title: (t) => t('chat.modelControls.runInParallel'),
    icon: 'git-fork',
    isSecondary: true,
    keywords: () => 'parallel compare attempts',
    // Asked of the store at each call: with no projects the command isn't offered, since attempts
    // need one.
    isOffered: () => useProjectsStore.getState().projects.length > 0,
    run: beginAttempts,
  },
])

function beginAttempts(): void {
  // Comes first, because the target is read from the store after it: the check sees the draft that
  // this call left, not an earlier one.
  shortcutActionRegistry.invoke('new_chat')
  // Attempts need the files of a project.
  if (useSessionUiStore.getState().newSessionDraft.target === 'chat') openNewSessionDraft({ target: 'project' })
  useUIStore.setState({ parallelComposerRequest: { id: randomId(), prompt: '' } })
}
