/*
 * Registers the settings page, account section, background work, dialogs and two full pages of
 * extensions as soon as the module is evaluated, unless the window is a VS Code web view, where
 * none of them is entered. Each registration passes a function with a dynamic import, so
 * registering loads none of the modules behind it; that waits until the function is called.
 */
import { accountSections } from '../accounts/settings/account-sections'
import { isVSCodeWebView } from '../runtime/platform'
import { registerFullPage } from '../shell/layout-views'
import { registerSettingsPage } from '../shell/settings-pages'
import { registerBackgroundWork, registerWindowDialog } from '../shell/window-parts'

// Extensions: what others have written for this application. Each adds to the window what its manifest says, once it is approved.

if (!isVSCodeWebView()) {
  registerSettingsPage('extensions', () => import('./settings/extension-settings').then((module) => module.extensionSettings))
  accountSections.enter('extensions', () => import('./settings/extension-accounts').then((module) => module.ExtensionAccounts))
  registerBackgroundWork('main', () => import('./places/extension-follower').then((module) => module.ExtensionFollower))
  registerWindowDialog(() => import('./places/extension-dialogs').then((module) => module.ExtensionDialogs))
  registerFullPage('isIntegrationsCatalogOpen', {
    load: () => import('./catalog/integrations-catalog-view').then((module) => module.IntegrationsCatalogView),
  })
  registerFullPage('openGuestPageId', { load: () => import('./places/extension-page').then((module) => module.ExtensionPage) })
}
