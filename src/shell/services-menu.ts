import { create } from 'zustand'
import type { LoadView } from '../ui/late-view'

/** What tells in the footer of the sidebar with which server a window of the desktop shell works. */
export const useServicesMenu = create<{ load: LoadView | null }>()(() => ({ load: null }))

export function registerServicesMenu(load: LoadView): void {
  useServicesMenu.setState({ load })
}
