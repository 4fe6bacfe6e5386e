import { createContext, useContext, type ComponentType, type ReactNode } from 'react'
import type { SidebarRow } from './model/sidebar-row'

export type RowFrameProps = { row: SidebarRow; children: ReactNode }

/** How the place that holds the sidebar wants it to behave. */
export type SidebarOptions = {
  /** The sidebar lies in a sheet that closes when something is chosen. */
  mobileVariant: boolean
  /** The device has no pointer that could hover. */
  alwaysShowActions: boolean
  /** `onSessionSelected` is also told of the session that is open already. */
  allowReselect: boolean
  onSessionSelected?: (sessionId: string) => void
  /** Lies around each row. */
  RowFrame?: ComponentType<RowFrameProps>
  /** Nothing that adds, changes or closes projects and worktrees shows. */
  hideDirectoryControls: boolean
}

export const SidebarOptionsContext = createContext<SidebarOptions>({
  mobileVariant: false,
  alwaysShowActions: false,
  allowReselect: false,
  hideDirectoryControls: false,
})

export function useSidebarOptions(): SidebarOptions {
  return useContext(SidebarOptionsContext)
}
