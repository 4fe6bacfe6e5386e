import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useLayoutViews } from '../../shell/layout-views'
import { fetchViewAhead } from '../../shell/lazy-view'

/** Settles when the views are there that the window begins with: it is then drawn whole, and nothing moves into place. */
export async function fetchFirstScreen(): Promise<void> {
  const { header, sidebar, chat, sessionViews } = useLayoutViews.getState()
  const hasSession = useSessionUiStore.getState().currentSessionId !== null
  await Promise.all([header, sidebar, chat, ...(hasSession ? sessionViews : [])].map(async (load) => load && fetchViewAhead(load)))
}
