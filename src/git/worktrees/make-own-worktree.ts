import { oneAtATime } from '../../lib/in-turn'
import { captureRuntime, runtimeChangedError } from '../../runtime/runtime-guard'
import { readText, writeText } from '../../runtime/browser-storage'
import { projectSetupCommandsFor } from '../../sessions/projects/project-setup'
import { type ProjectRecord, useProjectsStore } from '../../sessions/projects/projects-store'
import type { OwnWorktree } from '../../sessions/worktrees/own-worktree'
import { pendingWorktreeRequests } from '../../sessions/worktrees/pending-worktree-requests'
import { waitForWorktreeBootstrap } from '../../sessions/worktrees/follow-bootstrap'
import { getWorktreeBootstrapState } from '../../sessions/worktrees/worktree-bootstrap'
import { folderInWorktree } from '../../sessions/worktrees/worktree-records'
import { readGitLocation } from '../../sessions/worktrees/worktree-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { getGitStatus } from '../api/repository-api'
import { createProjectWorktree } from './create-worktree'
import { outlastOutage } from './outlast-outage'
import { removeWorktree } from './remove-worktree'

/** So that each but the first of a group finds where that one began. */
const inTurn = oneAtATime()

/** Whoever asks twice gets the same one, also after a reload. Answers the project's folder in it, while files may still be on their way. */
export function makeOwnWorktree(wanted: OwnWorktree): Promise<string> {
  const { requestId } = wanted
  if (!pendingWorktreeRequests.isKnown(requestId)) {
    pendingWorktreeRequests.create(requestId)
    const runtimeKey = getRuntimeKey()
    const making = inTurn(() => (runtimeKey === getRuntimeKey() ? make(wanted) : Promise.reject(runtimeChangedError())))
    making.then(
      (path) => pendingWorktreeRequests.resolve(requestId, path),
      (error: unknown) => pendingWorktreeRequests.reject(requestId, error),
    )
  }
  return pendingWorktreeRequests.wait(requestId)
}

/** By request. */
const unwanted = new Set<string>()

/** The session that it was for has never begun: there is nothing in it but what git has put there. */
export async function discardOwnWorktree({ requestId, projectId }: OwnWorktree): Promise<void> {
  if (!pendingWorktreeRequests.isKnown(requestId)) return
  unwanted.add(requestId)
  const runtime = captureRuntime()
  const path = await pendingWorktreeRequests.wait(requestId).catch(() => null)
  const project = useProjectsStore.getState().projects.find(({ id }) => id === projectId)
  if (!path || !project) return
  await waitForWorktreeBootstrap(path, 'checkout').catch(() => {})
  // Another server may have work of its own at this path.
  if (!runtime.isCurrent()) return
  const { worktreeRoot } = await readGitLocation(path)
  if (!runtime.isCurrent()) return
  await removeWorktree(project, { path: worktreeRoot }, { deleteLocalBranch: true })
}

async function make({ requestId, projectId, wish, setupCommands, from, startGroup }: OwnWorktree): Promise<string> {
  if (unwanted.has(requestId)) throw new Error('Nobody waits for this worktree any more')
  const project = useProjectsStore.getState().projects.find(({ id }) => id === projectId)
  if (!project) throw new Error('Project is not registered in Morvalen')
  // The tab remembers it over a reload.
  const startKey = startGroup && `morvalen.worktreeStart.${startGroup}`
  const known = startKey ? readText(startKey, 'sessionStorage') : null
  const [commit, createdFrom = wish.createdFrom] = known?.split(' ') ?? []
  const startRef = commit ?? wish.startRef ?? (from === project.path ? undefined : await findHead(from))
  const commands = setupCommands ?? (await commandsFor(project, startGroup))
  const worktree = await createProjectWorktree(project, {
    ...wish,
    startRef,
    createdFrom,
    setupCommands: commands,
    requestId,
    returnAfterDirectoryCreated: true,
  })
  const { startCommit, createdFrom: origin } = getWorktreeBootstrapState(worktree.path) ?? {}
  if (startKey && !known && startCommit) writeText(startKey, [startCommit, origin].join(' ').trim(), 'sessionStorage')
  return folderInWorktree(worktree)
}

/** The branch where there is one: a commit alone doesn't tell what the new work is meant for. */
async function findHead(folder: string): Promise<string | undefined> {
  const { current, commit } = await outlastOutage(() => getGitStatus(folder))
  return commit && current !== 'HEAD' ? `refs/heads/${current}` : (commit ?? undefined)
}

/** By group: nobody is asked once for each of them whether the project's commands may run. */
const groupCommands = new Map<string, Promise<string[]>>()

function commandsFor(project: ProjectRecord, group: string | undefined): Promise<string[]> {
  const asked = group === undefined ? undefined : groupCommands.get(group)
  const commands = asked ?? outlastOutage(() => projectSetupCommandsFor(project))
  if (group !== undefined) groupCommands.set(group, commands)
  return commands
}
