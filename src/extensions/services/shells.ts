/*
 * Lets extensions see, follow, read and stop the background shells known to the shells store. A
 * snapshot filters running and ended shells by the scope asked for, and `followShells` says when
 * it should be taken again. Output and stopping find the shell by its id in the same store, which
 * also supplies the folder that the requests to OpenCode need.
 */
import { isMissing } from '../../runtime/opencode/errors'
import { opencodeClient } from '../../runtime/opencode/client'
import { useGlobalSessions } from '../../sessions/lists/global-sessions'
import { findProjectForDirectory } from '../../sessions/projects/find-project'
import { useProjectsStore } from '../../sessions/projects/projects-store'
import { useSessionUiStore } from '../../sessions/session-ui-store'
import { type BackgroundShell, useBackgroundShellsStore } from '../../sync/activity/background-shells-store'
import { listAncestors } from '../../sync/session-family'
import { ExtensionHostError, type RequestPayload, type ShellScope } from '../frames/frame-messages'

/**
 * Applies to the running and the ended ones separately, so a snapshot holds up to 200.
 */
const mostShells = 100

/** The commands that run for agents, and those that ended last. */
export function readShellsSnapshot(scope: ShellScope): object {
  const { byId, ended } = useBackgroundShellsStore.getState()
  const isMeant = testOf(scope)
  // Oldest first, and the cut below keeps the beginning: of 120 running shells the 20 started last
  // are left out.
  const running = [...byId.values()].filter(isMeant).sort((one, other) => one.startedAt - other.startedAt)
  return {
    kind: 'shells',
    scope,
    shells: running.slice(0, mostShells).map(describe),
    ended: ended
      .filter(isMeant)
      .slice(-mostShells)
      .map((shell) => ({
        ...describe(shell),
        status: shell.end?.status ?? 'unknown',
        exit: shell.end?.exit,
        endedAt: shell.endedAt,
      })),
  }
}

function describe({ id, sessionID, command, startedAt, background }: BackgroundShell) {
  return { id, sessionID, command, startedAt, background }
}

/**
 * Projects and worktrees are read once when the test is made, not for each shell, so a test is
 * good for one snapshot only.
 */
function testOf(scope: ShellScope): (shell: BackgroundShell) => boolean {
  if (scope.kind === 'global') return () => true
  // Shells of sessions further down count too: one started by a child of the session is included.
  if (scope.kind === 'session') return ({ sessionID }) => sessionID === scope.sessionId || listAncestors(sessionID).has(scope.sessionId)
  const { projects } = useProjectsStore.getState()
  const { availableWorktreesByProject } = useSessionUiStore.getState()
  return ({ directory }) => findProjectForDirectory(projects, availableWorktreesByProject, directory)?.project.id === scope.projectId
}

export function followShells(listener: () => void): () => void {
  // Which project a folder belongs to may become known later.
  const stops = [useBackgroundShellsStore, useProjectsStore, useSessionUiStore].map((store) => store.subscribe(listener))
  // The caller has to call this, or the listener stays subscribed to all three stores.
  return () => stops.forEach((stop) => stop())
}

export async function readShellOutput({ shellId, cursor, tailBytes }: RequestPayload<'shell-output'>): Promise<object> {
  const { byId, ended } = useBackgroundShellsStore.getState()
  // Output can be read after the end too, as long as the store still lists the shell.
  const shell = byId.get(shellId) ?? ended.find(({ id }) => id === shellId)
  if (!shell) throw new ExtensionHostError('NOT_FOUND', 'Morvalen has not seen that shell.')
  try {
    return await opencodeClient.readShellOutput(shellId, shell.directory, cursor, tailBytes)
  } catch (error) {
    // The store may know a shell whose output is gone. Other errors pass through unchanged.
    if (isMissing(error)) throw new ExtensionHostError('NOT_FOUND', "OpenCode no longer keeps that shell's output.")
    throw error
  }
}

export async function stopShell(shellId: string): Promise<{ stopped: true }> {
  const shell = useBackgroundShellsStore.getState().byId.get(shellId)
  // Ended shells are not looked for, so stopping one a second time ends here once the store has
  // moved it.
  if (!shell) throw new ExtensionHostError('NOT_FOUND', 'That shell is not running.')
  const { sessionID, directory, command } = shell
  // The session may work in another folder than its shell; if it is not listed, the shell's folder
  // serves for both.
  const sessionDirectory = useGlobalSessions.getState().entityById.get(sessionID)?.directory ?? directory
  await opencodeClient.stopBackgroundShells({
    sessionID,
    sessionDirectory,
    shells: [{ shellID: shellId, shellDirectory: directory, command }],
  })
  return { stopped: true }
}
