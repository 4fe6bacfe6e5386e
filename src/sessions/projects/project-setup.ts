import { projectSetupSchema, sharedConfigSchema, type ProjectSetup, type Starter } from '../../contract/project-setup'
import { callServer } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { sharedTrustQuestion } from '../../ui/dialogs/shared-trust'

// What a project prepares for new sessions and worktrees. Each call rejects with the server's words.

type Project = { id: string; path: string }

const addressOf = (project: Project) => `/api/projects/${encodeURIComponent(project.id)}/config`
const keyOf = (project: Project) => `${getRuntimeKey()}\n${project.id}`

const loading = new Map<string, Promise<ProjectSetup>>()

export function loadProjectSetup(project: Project): Promise<ProjectSetup> {
  const key = keyOf(project)
  const shared = loading.get(key)
  if (shared) return shared
  const load = callServer(addressOf(project), projectSetupSchema, { failure: 'Failed to load the project setup' }).finally(() => {
    if (loading.get(key) === load) loading.delete(key)
  })
  loading.set(key, load)
  return load
}

// ---- new worktrees

/** Whether the commands that came with the repository may run. Asks the user once, and again whenever they have changed. */
export async function reviewSharedProjectTrust(project: Project, { shared, trust }: ProjectSetup): Promise<boolean> {
  if (trust.hash === null || trust.trusted) return true
  const runtime = captureRuntime()
  const request = { sharedPath: shared.path, setupCommands: shared.setupWorktree, actions: shared.projectActions }
  if ((await sharedTrustQuestion.ask({ runsIn: 'project', ...request })) !== 'trust') return false
  runtime.assertCurrent()
  const call = { method: 'POST', body: { hash: trust.hash }, failure: 'Failed to trust the shared configuration' }
  return (await callServer(`${addressOf(project)}/trust`, projectSetupSchema, call)).trust.trusted
}

/** What runs in a new worktree of the project, in this order. */
export async function projectSetupCommandsFor(project: Project): Promise<string[]> {
  const setup = await loadProjectSetup(project)
  const { shared, personal } = setup
  const hasShared = personal.setupWorktreeMode === 'append' && shared.setupWorktree.length > 0
  const runsShared = hasShared && (await reviewSharedProjectTrust(project, setup))
  return [...(runsShared ? shared.setupWorktree : []), ...personal.setupWorktree]
}

/** Whether the first prompt in a new worktree waits for the setup commands. Not when that can't be found out. */
export function getWorktreeSetupWaitEnabled(project: Project): Promise<boolean> {
  return loadProjectSetup(project).then(({ setupWorktreeWait }) => setupWorktreeWait, () => false)
}

// ---- starters of a new session

export async function loadProjectDraftStarters(project: Project): Promise<{ shared: Starter[]; personal: Starter[] }> {
  const { shared, personal } = await loadProjectSetup(project)
  return { shared: shared.draftStarters, personal: personal.draftStarters }
}

export async function saveProjectDraftStarters(project: Project, draftStarters: readonly Starter[]): Promise<void> {
  const body = { projectPath: project.path, draftStarters }
  await callServer(addressOf(project), projectSetupSchema, { method: 'PUT', body, failure: 'Failed to save the starters' })
  loading.delete(keyOf(project))
}

export async function saveSharedDraftStarters(project: Project, draftStarters: readonly Starter[]): Promise<void> {
  const call = { method: 'PUT', body: { draftStarters }, failure: 'Failed to save the starters' }
  await callServer(`${addressOf(project)}/shared`, sharedConfigSchema, call)
  loading.delete(keyOf(project))
}
