import { lateModule } from '../late-module'

export const latePopups = lateModule(() => import('./library').then((module) => module.library))

export type PopupLibrary = NonNullable<ReturnType<typeof latePopups.get>>

/** For what is drawn inside a popup: by then the library is there. */
export function popups(): PopupLibrary {
  const library = latePopups.get()
  if (!library) throw new Error('A part of a popup is drawn outside of one.')
  return library
}
