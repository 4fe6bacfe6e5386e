/*
 * Keeps the open tab of the chat settings in a module-level store, so the choice outlives an
 * unmounted page but not a reload.
 */
import { create } from 'zustand'

export const chatSettingsTabs = ['messages', 'composer', 'assistance'] as const
type ChatSettingsTab = (typeof chatSettingsTabs)[number]

type ChatSettingsTabStore = { tab: ChatSettingsTab; setTab(tab: ChatSettingsTab): void }

export const useChatSettingsTabStore = create<ChatSettingsTabStore>()((set) => ({ tab: 'messages', setTab: (tab) => set({ tab }) }))
