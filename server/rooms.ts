/*
 * Gathers the rooms of the server's features into one table with two ordered lists, `open` and
 * `guarded`. A room is a function that adds its routes when it is called with the HTTP app and the
 * services, as relayRoom does; here the functions are just listed, not called. Some features have
 * a room in both lists, such as files with previewFilesRoom and filesRoom, so the list has to be
 * chosen for each room and not for each folder.
 */
import { accessRoom, entranceRoom } from './access/routes'
import { agentToolsRoom, pageAnswersRoom } from './agent-tools/routes'
import { projectContextRoom } from './automation/context/routes'
import { sessionGoalsRoom } from './automation/goals/routes'
import { agentMemoryRoom } from './automation/memory/routes'
import { scheduledTasksRoom } from './automation/schedules/routes'
import { browserControlRoom } from './browser-control/routes'
import { configRoom } from './config/routes'
import { diagnosticsRoom, failedCallsRoom } from './diagnostics/routes'
import { extensionFilesRoom, extensionsRoom } from './extensions/routes'
import { filesRoom, previewFilesRoom } from './files/routes'
import { gitRoom } from './git/routes'
import { repositoryNewsRoom } from './git/tell-changes'
import type { RoomTable } from './http/app'
import { pushRoom } from './notifications/push-routes'
import { linearCallbackRoom, linearRoom } from './linear/routes'
import { openCodeRoom } from './opencode/routes'
import { pagesRoom, strayVisitsRoom } from './pages/routes'
import { permissionsRoom } from './permissions/routes'
import { projectIconsRoom } from './projects/icons/project-icons'
import { projectVariablesRoom } from './projects/project-variables'
import { projectListRoom, projectSetupRoom } from './projects/routes'
import { queueRoom } from './queue/routes'
import { realtimeProxyRoom } from './realtime-proxy/routes'
import { relayRoom } from './relay/routes'
import { routingRoom } from './routing/routes'
import { searchRoom } from './search/routes'
import { sessionsRoom } from './sessions/routes'
import { settingsRoom } from './settings/routes'
import { sourceControlRoom } from './source-control/routes'
import { probeRoom } from './terminal/probe-url'
import { terminalRoom } from './terminal/routes'
import { spaceFilesRoom } from './spaces/file-calls'
import { spacePagesRoom } from './spaces/page-previews'
import { spacesRoom } from './spaces/routes'
import { themesRoom } from './themes/routes'
import { tunnelGuestsRoom, tunnelRoom } from './tunnel/routes'
import { updatesRoom } from './updates/routes'
import { limitsRoom } from './usage/limit-routes'
import { statisticsRoom } from './usage/statistics-routes'
import { voiceRoom } from './voice/routes'
import { walkthroughsRoom } from './walkthroughs/routes'

/**
 * A new room needs its import and a place in one of the lists. In `guarded` it has to stand before
 * openCodeRoom: relayRoom, for example, answers GET /api/morvalen/relay/status, and behind
 * openCodeRoom that request would go on to OpenCode instead. Moving a room from one list to the
 * other changes the group that its routes belong to, though its own code stays the same.
 */
export const rooms: RoomTable = {
  open: [
    failedCallsRoom,
    pagesRoom,
    entranceRoom,
    tunnelGuestsRoom,
    spacePagesRoom,
    previewFilesRoom,
    extensionFilesRoom,
    agentToolsRoom,
    linearCallbackRoom,
    strayVisitsRoom,
  ],
  // Whatever no other room knows goes on to OpenCode, so its room comes last.
  guarded: [
    accessRoom,
    diagnosticsRoom,
    relayRoom,
    realtimeProxyRoom,
    tunnelRoom,
    settingsRoom,
    repositoryNewsRoom,
    spaceFilesRoom,
    filesRoom,
    sessionsRoom,
    themesRoom,
    configRoom,
    permissionsRoom,
    queueRoom,
    gitRoom,
    searchRoom,
    sourceControlRoom,
    linearRoom,
    updatesRoom,
    pushRoom,
    projectListRoom,
    projectSetupRoom,
    projectIconsRoom,
    projectVariablesRoom,
    routingRoom,
    pageAnswersRoom,
    browserControlRoom,
    statisticsRoom,
    limitsRoom,
    probeRoom,
    terminalRoom,
    voiceRoom,
    walkthroughsRoom,
    projectContextRoom,
    agentMemoryRoom,
    scheduledTasksRoom,
    sessionGoalsRoom,
    spacesRoom,
    extensionsRoom,
    openCodeRoom,
  ],
}
