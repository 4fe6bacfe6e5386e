/*
 * Gathers, page by page, the settings items that the search can find, by passing the preference
 * sections through itemsOf. The chat sections also hand over a callback that selects their tab,
 * since those items are spread over three tabs of one page.
 */
import type { SettingsItem } from '../../shell/settings-pages'
import { itemsOf } from '../../kit/preferences/preference'
import { appearanceSections } from './appearance/appearance-preferences'
import { assistanceSections, composerSections, messagesSections } from './chat/chat-preferences'
import { useChatSettingsTabStore } from './chat/chat-tab-store'
import { generalItems } from './general/general-preferences'
import { deliverySection, eventsSection } from './notifications/notification-preferences'
import { sessionSections } from './sessions/session-preferences'
import { dictationSection, readingSection } from './voice/voice-preferences'

/**
 * Taken once when the module loads, outside React: the callbacks below need the action, not a
 * subscription to the tab.
 */
const { setTab } = useChatSettingsTabStore.getState()

/** What the search finds on each of these pages. */
export const pageItems = {
  general: generalItems,
  appearance: itemsOf(appearanceSections),
  chat: [
    ...itemsOf(messagesSections, () => setTab('messages')),
    ...itemsOf(composerSections, () => setTab('composer')),
    ...itemsOf(assistanceSections, () => setTab('assistance')),
  ],
  notifications: itemsOf([deliverySection, eventsSection]),
  sessions: itemsOf(sessionSections),
  voice: itemsOf([dictationSection, readingSection]),
} satisfies Record<string, readonly SettingsItem[]>
