import { create } from 'zustand'
import type { DesktopBootScreen } from '../../../runtime/desktop-bridge'
import type { LoadView } from '../../../ui/late-view'

export type BootScreenProps = {
  /** The first choice of a server, or the way out when the chosen one can't be used. */
  screen: Exclude<DesktopBootScreen, { screen: 'main' }>
  /** OpenCode's command-line tool is there now: starts the window anew. */
  onCliAvailable(): void
}

/** What the desktop shell's window shows instead of the workspace while it has no server to work with. */
export const useBootScreen = create<{ load: LoadView<BootScreenProps> | null }>()(() => ({ load: null }))

/** Without it the window goes on to the workspace, which tries to reach the server by itself. */
export function registerBootScreen(load: LoadView<BootScreenProps>): void {
  useBootScreen.setState({ load })
}
