/*
 * Registers the integrations settings page through a dynamic import, so registering alone does not
 * load it.
 */
import { registerSettingsPage } from '../shell/settings-pages'

registerSettingsPage('integrations', () => import('./settings/account-settings').then((module) => module.accountSettings))
