import type { PermissionMode } from '../../contract/permissions'
import { normalizePath } from '../../lib/paths'
import { pause } from '../../lib/pause'
import { getRuntimeKey } from '../../runtime/endpoint'
import { opencodeClient } from '../../runtime/opencode/client'
import { isMissing } from '../../runtime/opencode/errors'
import type { PermissionRequest } from '../../runtime/opencode/records'
import { getChildStoreRegistry } from '../directories/child-store-registry'
import { followEvent, followStream, type StreamChange } from '../events/event-followers'
import { getGlobalSessionIndex } from '../global-session-index'
import { usePendingRequestsStore } from './pending-requests-store'
import { createPermissionAutoAccept } from './permission-auto-accept'
import { offerToHost } from './permission-host'
import { usePermissionStore } from './permission-store'

// Requests that somebody answers in the user's place don't show before it is known that they are left to the user.

/** The server's check takes at most 10 s. */
const longestWaitForServer = 12_000
/** The server allows by itself, and nearly always first: a window that raced it would only be told that the request is gone. */
const serverHeadStart = 2_000

/** Modes that were read before an outage may be outdated: nothing is allowed by them. */
let areModesCurrent = false

const autoAccept = createPermissionAutoAccept({
  getPolicy() {
    const { modes, spaceModes } = usePermissionStore.getState()
    const tables = [modes, ...Object.values(spaceModes)]
    // What a check allows, the server allows itself.
    return Object.fromEntries(tables.flatMap((table) => Object.entries(table).map(([id, mode]) => [id, mode === 'auto'])))
  },
  getSessions: () => getGlobalSessionIndex().sessions,
  getSession: (sessionId, directory) => opencodeClient.getSession(sessionId, directory),
  async getPermissionState(sessionId, requestId, directory) {
    return (await opencodeClient.fetchPermission(sessionId, requestId, directory)).state
  },
  async reply(sessionId, requestId, directory) {
    if (modeOf(sessionId) !== 'auto') throw new Error('The user decides again')
    try {
      await opencodeClient.replyToPermission(sessionId, requestId, 'once', { directory })
    } catch (error) {
      // The server or another window was faster.
      if (!isMissing(error)) throw error
    }
  },
  wait: pause,
  listPendingPermissions(directory) {
    const directories = directory ? [directory] : [...(getChildStoreRegistry()?.children.keys() ?? [])]
    return opencodeClient.listPendingPermissions({ directories })
  },
  getKnownPendingPermissions(directory) {
    const entries = [...usePendingRequestsStore.getState().bySession.values()]
    return entries.flatMap((entry) => (!directory || entry.directory === normalizePath(directory) ? entry.permissions : []))
  },
})

/** By request: tells that it is settled (true), or that the server leaves it to the user (false). */
const waiting = new Map<string, (isSettled: boolean) => void>()

followEvent('permission.replied', ({ requestID }) => waiting.get(requestID)?.(true))
followEvent('morvalen.permission-left-for-user', ({ requestID }) => waiting.get(requestID)?.(false))

/** Null when the request is the user's from the start. Else resolves false as soon as it is left to the user. */
export function claimPermission(request: PermissionRequest, directory: string): Promise<boolean> | null {
  const hostAnswer = offerToHost(request, directory)
  if (!hostAnswer && modeOf(request.sessionID) === 'ask') return null
  let timer: ReturnType<typeof setTimeout> | undefined
  const word = new Promise<boolean>((resolve) => {
    waiting.set(request.id, resolve)
    timer = setTimeout(() => resolve(false), longestWaitForServer)
  })
  return Promise.race([word, answerForUser(request, directory, word, hostAnswer)]).finally(() => {
    clearTimeout(timer)
    waiting.delete(request.id)
  })
}

async function answerForUser(
  request: PermissionRequest,
  directory: string,
  word: Promise<boolean>,
  hostAnswer: Promise<boolean> | null,
): Promise<boolean> {
  // A change of the mode may have come together with the request.
  if (await hostAnswer) return true
  const mode = modeOf(request.sessionID)
  if (mode === 'ask') return false
  if (mode !== 'auto') return word
  const said = await Promise.race([word, pause(serverHeadStart).then(() => null)])
  return said ?? (areModesCurrent ? autoAccept.processPermission(request, directory) : word)
}

function modeOf(sessionId: string): PermissionMode {
  return usePermissionStore.getState().getSessionMode(sessionId)
}

// ---- the modes themselves

followEvent('morvalen.permission-auto-accept', ({ spaceId = '', ...snapshot }) => {
  usePermissionStore.getState().applySnapshot(snapshot, getRuntimeKey(), spaceId)
})

let latestChange: StreamChange | null = null

followStream((change) => {
  latestChange = change
  areModesCurrent = false
  if (change.type !== 'connected') return
  usePermissionStore
    .getState()
    .hydrate()
    .then(
      () => {
        areModesCurrent = change === latestChange && change.runtimeKey === getRuntimeKey()
        const { modes } = usePermissionStore.getState()
        // Requests of the time in between may have found nobody who would answer them.
        if (areModesCurrent && Object.values(modes).includes('auto')) void autoAccept.reconcilePending()
      },
      () => {},
    )
})
