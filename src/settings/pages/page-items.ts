import type { SettingsItem } from '../../shell/settings-pages'
import { itemsOf } from '../preferences/preference'
import { appearanceSections } from './appearance-preferences'
import { assistanceSections, composerSections, messagesSections } from './chat-preferences'
import { useChatSettingsTabStore } from './chat-tab-store'
import { generalItems } from './general-preferences'
import { deliverySection, eventsSection } from './notification-preferences'
import { sessionSections } from './session-preferences'
import { dictationSection, readingSection } from './voice-preferences'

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
