/*
 * Enters the review into the main window's registries: two panel surfaces, background work,
 * strips, a message action, links, a dialog and one composer command. Every loader wraps its
 * dynamic import in a function, so running this module starts none by itself, and later calls get
 * the module that is already loaded.
 */
import { fileDiffDialogs } from '../git/view/file-diff-dialogs'
import { enterComposerCommand } from '../shell/chat/composer-commands'
import { messageActions } from '../shell/chat/message-actions'
import { sessionStrips } from '../shell/chat/session-strips'
import { registerContextSurface } from '../shell/context-panel/context-surface-views'
import { registerBackgroundWork } from '../shell/window-parts'
import { pullFileLinks, pullLinks } from '../source-control/items/pull-links'

// What the review of changes adds to the main window.

const views = () => import('./views')

registerContextSurface('diff', { load: async () => (await views()).loadChangesView() })
registerContextSurface('walkthrough', { load: async () => (await views()).loadWalkthroughView() })
registerBackgroundWork('all', () => import('./agents/review-loops').then((module) => module.ReviewLoops))
sessionStrips.enter('review', async () => (await views()).loadReviewStrips())
messageActions.enter('pass-on', async () => (await views()).loadPassOnAction())
pullLinks.enter('review', async () => (await views()).loadPullLinks())
pullFileLinks.enter('review', async () => (await views()).loadPullFileLink())
fileDiffDialogs.enter('review', async () => (await views()).loadFileDiffDialog())
enterComposerCommand({
  name: 'handoff-review',
  descriptionKey: 'chat.commandAutocomplete.command.handoffReviewDescription',
  runsAtOnce: true,
  needsRoom: true,
  // Without a session this gives false before the views are imported; with one it gives what
  // `requestReview` resolves to.
  run: async ({ sessionId }) => sessionId !== null && (await views()).requestReview(sessionId),
})
