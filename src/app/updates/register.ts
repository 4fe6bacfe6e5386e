import { registerSettingsPage } from '../../shell/settings-pages'
import { registerWindowDialog } from '../../shell/window-parts'

registerWindowDialog(() => import('./window-updates').then((module) => module.WindowUpdates))

registerSettingsPage('about', {
  load: () => import('./about/about-page').then((module) => module.AboutPage),
  loadItems: () => import('./about/about-items').then((module) => module.aboutItems),
})
