import { create } from 'zustand'

/** `waitingSends`: messages that wait until OpenCode has started, or is back. */
export const useSendGateStore = create<{ waitingSends: number }>()(() => ({ waitingSends: 0 }))
