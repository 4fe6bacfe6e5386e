/*
 * Ties sign-in, saved servers and their pages into the window by registering callbacks as soon as
 * it is imported. The pages, the background work and the dialog sit behind dynamic imports, which
 * are fetched when their callback runs.
 */
import { SessionAuthState } from '../runtime/session-auth-store'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { registerSettingsPage } from '../shell/settings-pages'
import { registerBackgroundWork, registerWindowDialog } from '../shell/window-parts'
import { awaitEntrance } from './gate/entrance'

// What one server thinks of this window says nothing about the next.
registerRuntimeReset('first', () => SessionAuthState.getState().markAuthenticated())
// The promise is dropped, so whoever runs the reset doesn't wait for the entrance.
registerRuntimeReset('afterwards', () => void awaitEntrance())

registerSettingsPage('remote-instances', async () => (await import('./settings-pages')).remoteInstancesPage)
registerSettingsPage('tunnel', async () => (await import('./settings-pages')).tunnelPage)
registerBackgroundWork('main', () => import('./servers/opened-links').then((module) => module.OpenedLinks))
registerWindowDialog(() => import('./compatibility/compatibility-dialog').then((module) => module.CompatibilityDialog))
