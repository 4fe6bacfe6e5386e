import { useConfigStore } from '../../config/config-store'
import { loadAgents } from '../../config/loading/load-agents'
import { loadProviders } from '../../config/models/load-providers'
import { spaceIdOfDirectory } from '../../contract/space-folders'
import { opencodeClient } from '../../runtime/opencode/client'

const pause = 2000
const mostRuns = 15
/** An isolated space can name nothing until it runs. That takes longer, and its start brings the answer by itself. */
const runsPerLookInSpace = 5
const source = 'startupRecovery'

/** Asks again for what OpenCode could not yet name when the window started. Answers how to stop. */
export function recoverCatalogue(): () => void {
  let runs = 0
  const run = async () => {
    runs += 1
    if (runs === mostRuns) clearInterval(timer)
    const { activeDirectoryKey } = useConfigStore.getState()
    if (spaceIdOfDirectory(activeDirectoryKey) !== null && runs % runsPerLookInSpace !== 1) return
    // Nothing is ever named for a worktree that was removed.
    if (runs > 1 && (await opencodeClient.getDirectoryAvailability(activeDirectoryKey)) === 'missing') return
    if (!useConfigStore.getState().providersLoaded) await loadProviders({ source })
    if (!useConfigStore.getState().agentsLoaded) await loadAgents({ source })
  }
  const timer = setInterval(run, pause)
  void run()
  return () => clearInterval(timer)
}
