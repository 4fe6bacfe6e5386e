import { createContext } from 'react'
import { create } from 'zustand'
import type { LoadAnyView, LoadView } from '../ui/late-view'
import type { MainSurfaces } from './ui-state/ui-main-surfaces'
import { useUIStore, type UIState } from './ui-store'

// The views that the main window is made of. Its frame knows their places; the features that own them enter themselves here,
// from their `register.ts`. A place that nobody entered doesn't show.

export type ChatPaneProps = {
  /** The chat is on screen and takes input. */
  active: boolean
}

export type SettingsScreenProps = { open: boolean; onOpenChange: (open: boolean) => void }

export type LayoutDialog = {
  /** Reads from the interface store whether the dialog is open. It is there for as long as that holds. */
  isOpen: (state: UIState) => boolean
  /** For when its file can't be fetched. */
  close: (state: UIState) => void
  load: LoadView
}

export type WindowControlsProps = { visible: boolean; position: 'left' | 'right' }

export type LayoutViews = {
  /** The bar over the chat. The frame keeps it clear of the buttons in the window's corners. */
  header: LoadView | null
  sidebar: LoadView | null
  /** The chat of the window's session. */
  chat: LoadView<ChatPaneProps> | null
  /** What the chat fetches by itself to show a session. The screen of a new one does without. */
  sessionViews: readonly LoadAnyView[]
  /** What tells about the session beside its chat. */
  workStatus: LoadView | null
  /** Pages that take the place of the chat, by the field of the interface store that opens them. */
  pages: { [Page in keyof MainSurfaces]?: LoadView }
  settings: LoadView<SettingsScreenProps> | null
  dialogs: readonly LayoutDialog[]
  /** Buttons for windows without a frame of the system's. */
  windowControls: LoadView<WindowControlsProps> | null
}

export const useLayoutViews = create<LayoutViews>()(() => ({
  header: null,
  sidebar: null,
  chat: null,
  sessionViews: [],
  workStatus: null,
  pages: {},
  settings: null,
  dialogs: [],
  windowControls: null,
}))

const enter = useLayoutViews.setState

export function registerHeader({ load }: { load: LoadView }): void {
  enter({ header: load })
}

export function registerSidebar({ load }: { load: LoadView }): void {
  enter({ sidebar: load })
}

export function registerChat({ load, sessionViews }: { load: LoadView<ChatPaneProps>; sessionViews: readonly LoadAnyView[] }): void {
  enter({ chat: load, sessionViews })
}

export function registerWorkStatus({ load }: { load: LoadView }): void {
  enter({ workStatus: load })
}

export function registerFullPage(page: keyof MainSurfaces, { load }: { load: LoadView }): void {
  enter(({ pages }) => ({ pages: { ...pages, [page]: load } }))
}

export function registerSettingsScreen({ load }: { load: LoadView<SettingsScreenProps> }): void {
  enter({ settings: load })
}

/** For dialogs of the main window that a flag of the interface store opens. */
export function registerLayoutDialog(dialog: LayoutDialog): void {
  enter(({ dialogs }) => ({ dialogs: [...dialogs, dialog] }))
}

/** Whether there is a dialog that this flag opens. */
export function hasLayoutDialog(flag: keyof UIState, { dialogs }: Pick<LayoutViews, 'dialogs'> = useLayoutViews.getState()): boolean {
  const closed = { ...useUIStore.getState(), [flag]: false }
  return dialogs.some(({ isOpen }) => !isOpen(closed) && isOpen({ ...closed, [flag]: true }))
}

/** Until the answered function is called. */
export function registerWindowControls({ load }: { load: LoadView<WindowControlsProps> }): () => void {
  enter({ windowControls: load })
  return () => enter({ windowControls: null })
}

/** True for everything inside the main window's layout: the same chat is also drawn in windows of its own. */
export const MainLayoutContext = createContext(false)
