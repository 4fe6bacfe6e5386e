import { create } from 'zustand'
import type { LoadView } from '../ui/late-view'

// What features add to every main window without being a part of its layout. They enter themselves here, from their
// `register.ts`; each is fetched once the window has started.

export type BackgroundWork = {
  /** "main": small windows beside the main one do without, such as that of a single chat. */
  windows: 'all' | 'main'
  /** Draws nothing. */
  load: LoadView
}

export type WindowParts = {
  backgroundWork: readonly BackgroundWork[]
  /** Dialogs and notices that open by themselves, whatever the window shows. */
  dialogs: readonly LoadView[]
}

export const useWindowParts = create<WindowParts>()(() => ({ backgroundWork: [], dialogs: [] }))

/** Goes on for as long as the window lives. */
export function registerBackgroundWork(windows: BackgroundWork['windows'], load: LoadView): void {
  useWindowParts.setState(({ backgroundWork }) => ({ backgroundWork: [...backgroundWork, { windows, load }] }))
}

export function registerWindowDialog(load: LoadView): void {
  useWindowParts.setState(({ dialogs }) => ({ dialogs: [...dialogs, load] }))
}
