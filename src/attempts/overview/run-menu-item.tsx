/*
 * Adds an entry to the session menu that opens the comparison of the run to which the session
 * belongs. A session outside any run gets no entry.
 */
import { MenuAction } from '../../kit/rows/menu-action'
import { useMultiRunIndex } from '../../sessions/attempts/run-index'
import type { SessionMenuItemProps } from '../../shell/session-menu'
import { useUIStore } from '../../shell/ui-store'

export function RunMenuItem({ session }: SessionMenuItemProps) {
  const runKey = useMultiRunIndex().runKeyBySessionId.get(session.id)
  if (!runKey) return null
  const showOverview = () => {
    // On a phone the page may lie below the sheet already.
    useUIStore.getState().setSessionSwitcherOpen(false)
    // RunOverview renders its page for this key.
    useUIStore.getState().setRunOverviewKey(runKey)
  }
  return <MenuAction icon="git-fork" label="multirun.menu.compare" hint="multirun.menu.compareHint" onSelect={showOverview} />
}
