import { awaitEntrance } from '../../access/gate/entrance'
import { initializeApp } from '../../config/loading/initialize-app'
import { pause } from '../../lib/pause'
import { useConfigStore } from '../../config/config-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { useLayoutViews } from '../../shell/layout-views'
import { useUIStore } from '../../shell/ui-store'
import { loadUiFont } from '../../theme/fonts/fonts'
import { fetchViewAhead } from '../../ui/late-view'
import { fetchPanels } from '../panels/late-panels'

/** Settles when the views are there that the window begins with: it is then drawn whole, and nothing moves into place. */
export async function fetchFirstScreen(): Promise<void> {
  const { header, sidebar, chat, sessionViews } = useLayoutViews.getState()
  const hasSession = useSessionUiStore.getState().currentSessionId !== null
  const font = loadUiFont(useUIStore.getState().uiFont)
  const views = [header, sidebar, chat, ...(hasSession ? sessionViews : [])].map(async (load) => load && fetchViewAhead(load))
  await Promise.all([...views, fetchPanels(), awaitEntrance()])
  // In another font all words are of another width.
  await Promise.all([awaitNearServer(), Promise.race([font, pause(longestWait)])])
}

/** Less than it takes to draw the first screen a second time. */
const longestWait = 60

/** A server that has answered already is near, and its models and agents are on their way: the first picture waits for them. */
async function awaitNearServer(): Promise<void> {
  const { isConnected, isInitialized, lastInitFailure } = useConfigStore.getState()
  if (!isConnected || isInitialized || lastInitFailure) return
  await Promise.race([initializeApp(), pause(longestWait)])
}
