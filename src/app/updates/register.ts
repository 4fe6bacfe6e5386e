/*
 * Registers a window dialog and the "about" settings page on import, each behind a function that
 * loads its module when called.
 */
import { registerSettingsPage } from '../../shell/settings-pages'
import { registerWindowDialog } from '../../shell/window-parts'

registerWindowDialog(() => import('./window-updates').then((module) => module.WindowUpdates))
registerSettingsPage('about', () => import('./about/about-settings').then((module) => module.aboutSettings))
