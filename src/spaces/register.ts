/*
 * Hooks isolated spaces into the shell: a full page, a settings page, background work and dialogs.
 * Importing it is enough, as the calls run on load, and each part's own code is imported when its
 * loader is called. Inside a VS Code webview nothing is registered.
 */
import { isVSCodeWebView } from '../runtime/platform'
import { registerFullPage } from '../shell/layout-views'
import { registerSettingsPage } from '../shell/settings-pages'
import { registerBackgroundWork, registerWindowDialog } from '../shell/window-parts'

// Isolated spaces: containers in which agents work apart from the server's machine.

if (!isVSCodeWebView()) {
  registerFullPage('spacesPageProjectId', { load: () => import('./page/spaces-view').then((module) => module.SpacesView) })
  registerSettingsPage('isolated-spaces', () =>
    import('./settings/isolated-spaces-settings').then((module) => module.isolatedSpacesSettings),
  )
  registerBackgroundWork('main', () => import('./state/space-follower').then((module) => module.SpaceFollower))
  registerWindowDialog(() => import('./dialogs/space-dialogs').then((module) => module.SpaceDialogs))
}
