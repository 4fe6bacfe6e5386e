import { create } from 'zustand'

/** Whether something lies over the window's chat: what the agent asks or finishes there then has to be told. */
export const useChatCoverStore = create<{ isCovered: boolean }>()(() => ({ isCovered: false }))
