import { registerSettingsScreen } from '../shell/layout-views'
import { registerSettingsPage } from '../shell/settings-pages'

// The settings screen, and the pages that no other feature owns.

registerSettingsScreen({ load: () => import('./view/settings-window').then((module) => module.SettingsWindow) })

const loadItems = () => import('./pages/page-items').then((module) => module.pageItems)

registerSettingsPage('general', {
  load: () => import('./pages/general-page').then((module) => module.GeneralPage),
  loadItems: async () => (await loadItems()).general,
})
registerSettingsPage('appearance', {
  load: () => import('./pages/appearance-page').then((module) => module.AppearancePage),
  loadItems: async () => (await loadItems()).appearance,
})
registerSettingsPage('chat', {
  load: () => import('./pages/chat-page').then((module) => module.ChatSettingsPage),
  loadItems: async () => (await loadItems()).chat,
})
registerSettingsPage('notifications', {
  load: () => import('./pages/notifications-page').then((module) => module.NotificationsPage),
  loadItems: async () => (await loadItems()).notifications,
})
registerSettingsPage('projects', {
  load: () => import('./projects/projects-page').then((module) => module.ProjectsPage),
  loadList: () => import('./projects/projects-list').then((module) => module.ProjectsList),
  loadItems: async () => (await import('./projects/project-tabs')).listProjectItems(),
})
registerSettingsPage('sessions', {
  load: () => import('./pages/sessions-page').then((module) => module.SessionsPage),
  loadItems: async () => (await loadItems()).sessions,
})
registerSettingsPage('providers', {
  load: () => import('./agent/providers/providers-page').then((module) => module.ProvidersPage),
  loadItems: async () => (await import('./agent/providers/items')).providerItems,
})
