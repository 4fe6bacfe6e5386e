import { registerSettingsScreen } from '../shell/layout-views'
import { registerSettingsPage } from '../shell/settings-pages'
import { itemsOf } from './preferences/preference'

// The settings screen, and the pages that no other feature owns.

registerSettingsScreen({ load: () => import('./view/settings-window').then((module) => module.SettingsWindow) })

registerSettingsPage('general', {
  load: () => import('./pages/general-page').then((module) => module.GeneralPage),
  loadItems: async () => [
    ...itemsOf((await import('./pages/general-preferences')).generalSections),
    { id: 'general.app-links', titleKey: 'settings.appLinks.title', keywords: 'editor protocol open other applications scheme trust' },
  ],
})
registerSettingsPage('appearance', {
  load: () => import('./pages/appearance-page').then((module) => module.AppearancePage),
  loadItems: async () => itemsOf((await import('./pages/appearance-preferences')).appearanceSections),
})
registerSettingsPage('chat', {
  load: () => import('./pages/chat-page').then((module) => module.ChatSettingsPage),
  async loadItems() {
    const [tables, { useChatSettingsTabStore }] = await Promise.all([import('./pages/chat-preferences'), import('./pages/chat-tab-store')])
    const { setTab } = useChatSettingsTabStore.getState()
    return [
      ...itemsOf(tables.messagesSections, () => setTab('messages')),
      ...itemsOf(tables.composerSections, () => setTab('composer')),
      ...itemsOf(tables.assistanceSections, () => setTab('assistance')),
    ]
  },
})
registerSettingsPage('notifications', {
  load: () => import('./pages/notifications-page').then((module) => module.NotificationsPage),
  async loadItems() {
    const { deliverySection, eventsSection } = await import('./pages/notification-preferences')
    return itemsOf([deliverySection, eventsSection])
  },
})
registerSettingsPage('sessions', {
  load: () => import('./pages/sessions-page').then((module) => module.SessionsPage),
  loadItems: async () => itemsOf((await import('./pages/session-preferences')).sessionSections),
})
