import { create } from 'zustand'

/** On phones anything that opens lies over the whole chat: what the agent asks or finishes there then has to be told. */
export const useChatCoverStore = create<{ isCovered: boolean }>()(() => ({ isCovered: false }))
