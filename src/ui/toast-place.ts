import { create } from 'zustand'

type ToastPlace = {
  top?: string
  /** A search field lies at the top of the chat. */
  isBelowSearch?: boolean
  /** A page has the place of the chat: its title stands alone at the top, or beside controls. */
  pageHead?: 'title' | 'controls'
  /** Of the chat, over which they show, in pixels. */
  width?: number
  /** How far the chat's end is from the window's. */
  beside?: string
  /** The same for a large dialog that lies over all that, up to the button that closes it. */
  besideClose?: string
  /** Takes the focus when a toast goes whose button had it, and the place has closed from which the user had come. */
  focusWayOn?: () => void
}

/** Where the window has room for toasts. No variables of the page: each change of those costs a look at every element. */
export const useToastPlace = create<ToastPlace>(() => ({}))
