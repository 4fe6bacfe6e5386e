import { create } from 'zustand'

type LayoutState = {
  /** A page lies over the chat, and with it over the panel below the chat. */
  isChatCovered: boolean
  /** A panel beside the chat has no room, and lies over it. */
  isRowNarrow: boolean
  /** Of the buttons that lie over the window's upper corners (px). What is there keeps that much free. */
  startButtonsWidth: number
  endButtonsWidth: number
}

/** What parts of the frame tell one another; nothing of it outlives the page. */
export const useLayoutStore = create<LayoutState>()(() => ({
  isChatCovered: false,
  isRowNarrow: false,
  startButtonsWidth: 0,
  endButtonsWidth: 0,
}))
