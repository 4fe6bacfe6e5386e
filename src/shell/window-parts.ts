import { create } from 'zustand'
import type { LoadView } from '../ui/late-view'

// What features add to every main window without being a part of its layout. They enter themselves here, from their
// `register.ts`; each is fetched once the window has started.

export type WindowParts = {
  /** Works for as long as the window lives and draws nothing. `enabled` false: it rests. */
  backgroundWork: readonly LoadView<{ enabled: boolean }>[]
  /** Dialogs and notices that open by themselves, whatever the window shows. */
  dialogs: readonly LoadView[]
}

export const useWindowParts = create<WindowParts>()(() => ({ backgroundWork: [], dialogs: [] }))

export function registerBackgroundWork(load: LoadView<{ enabled: boolean }>): void {
  useWindowParts.setState(({ backgroundWork }) => ({ backgroundWork: [...backgroundWork, load] }))
}

export function registerWindowDialog(load: LoadView): void {
  useWindowParts.setState(({ dialogs }) => ({ dialogs: [...dialogs, load] }))
}
