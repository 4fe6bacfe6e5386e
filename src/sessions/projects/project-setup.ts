import { z } from 'zod'
import {
  projectSetupSchema,
  type PersonalConfig,
  type ProjectSetup,
  type SharedConfig,
  type SharedConfigChange,
  type Starter,
} from '../../contract/project-setup'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { getRuntimeKey } from '../../runtime/endpoint'
import { captureRuntime } from '../../runtime/runtime-guard'
import { sharedTrustQuestion, type SharedTrustRequest } from '../../ui/dialogs/shared-trust'

// What a project prepares for new sessions and worktrees. Each call rejects with the server's words.

export type SetupProject = { id: string; path: string }

export const projectSetupAddress = (project: SetupProject) => `/api/projects/${encodeURIComponent(project.id)}/config`
const keyOf = (project: SetupProject) => `${getRuntimeKey()}\n${project.id}`

const loading = new Map<string, Promise<ProjectSetup>>()

function loadProjectSetup(project: SetupProject): Promise<ProjectSetup> {
  const key = keyOf(project)
  const shared = loading.get(key)
  if (shared) return shared
  const load = callServer(projectSetupAddress(project), projectSetupSchema).finally(() => {
    if (loading.get(key) === load) loading.delete(key)
  })
  loading.set(key, load)
  return load
}

// ---- changes

/** The lists that a change replaces, in the user's own part or in the one that all who work on the project share. */
export type SetupWrite =
  | { scope: 'personal'; lists: Partial<PersonalConfig> & { setupWorktreeWait?: boolean } }
  | { scope: 'shared'; lists: SharedConfigChange }

export async function writeProjectSetup(project: SetupProject, { scope, lists }: SetupWrite): Promise<void> {
  if (scope === 'shared') await callServer(`${projectSetupAddress(project)}/shared`, z.unknown(), { method: 'PUT', body: lists })
  else await callServer(projectSetupAddress(project), z.unknown(), { method: 'PUT', body: { projectPath: project.path, ...lists } })
  loading.delete(keyOf(project))
}

/** Not what somebody asked for a while ago. */
export function readProjectSetup(project: SetupProject): Promise<ProjectSetup> {
  loading.delete(keyOf(project))
  return loadProjectSetup(project)
}

// ---- new worktrees

const asked = new Map<string, ReturnType<typeof sharedTrustQuestion.ask>>()

/** Several worktrees may be made at once: one answer counts for all that wait for it. */
function askForTrust(project: SetupProject, request: SharedTrustRequest): ReturnType<typeof sharedTrustQuestion.ask> {
  const key = JSON.stringify([keyOf(project), request])
  const answer = asked.get(key) ?? sharedTrustQuestion.ask(request).finally(() => asked.delete(key))
  asked.set(key, answer)
  return answer
}

/**
 * The shared part of the setup, when what came with the repository may run; else null. Asks the user once, and again whenever it
 * has changed, also while they were reading.
 */
export async function reviewSharedProjectTrust(
  project: SetupProject,
  { shared, trust }: ProjectSetup,
  runsIn: SharedTrustRequest['runsIn'] = 'project',
): Promise<SharedConfig | null> {
  if (trust.hash === null || trust.trusted) return shared
  const runtime = captureRuntime()
  const request = { sharedPath: shared.path, setupCommands: shared.setupWorktree, actions: shared.projectActions }
  if ((await askForTrust(project, { runsIn, ...request })) !== 'trust') return null
  runtime.assertCurrent()
  // What may run in a container may not yet run on the user's machine, so nobody remembers it.
  if (runsIn === 'space') return shared
  try {
    await callServer(`${projectSetupAddress(project)}/trust`, projectSetupSchema, { method: 'POST', body: { hash: trust.hash } })
    return shared
  } catch (error) {
    if (!(error instanceof ServerCallError && error.status === 409)) throw error
    runtime.assertCurrent()
    return reviewSharedProjectTrust(project, await readProjectSetup(project))
  }
}

/** What runs in a new worktree of the project, or in a space, in this order. */
export async function projectSetupCommandsFor(project: SetupProject, runsIn?: SharedTrustRequest['runsIn']): Promise<string[]> {
  const setup = await loadProjectSetup(project)
  const { shared, personal } = setup
  const hasShared = personal.setupWorktreeMode === 'append' && shared.setupWorktree.length > 0
  const trusted = hasShared ? await reviewSharedProjectTrust(project, setup, runsIn) : null
  return [...(trusted?.setupWorktree ?? []), ...personal.setupWorktree]
}

/** The same without asking anybody: what came with the repository and was not allowed yet is missing. */
export async function readAllowedSetupCommands(project: SetupProject): Promise<string[]> {
  const { shared, personal, trust } = await loadProjectSetup(project)
  const isAllowed = personal.setupWorktreeMode === 'append' && (trust.hash === null || trust.trusted)
  return [...(isAllowed ? shared.setupWorktree : []), ...personal.setupWorktree]
}

/** Whether the first prompt in a new worktree waits for the setup commands. Not when that can't be found out. */
export function getWorktreeSetupWaitEnabled(project: SetupProject): Promise<boolean> {
  return loadProjectSetup(project).then(
    ({ setupWorktreeWait }) => setupWorktreeWait,
    () => false,
  )
}

// ---- starters of a new session

export async function loadProjectDraftStarters(project: SetupProject): Promise<{ shared: Starter[]; personal: Starter[] }> {
  const { shared, personal } = await loadProjectSetup(project)
  return { shared: shared.draftStarters, personal: personal.draftStarters }
}

export function saveProjectDraftStarters(project: SetupProject, draftStarters: readonly Starter[]): Promise<void> {
  return writeProjectSetup(project, { scope: 'personal', lists: { draftStarters: [...draftStarters] } })
}

export function saveSharedDraftStarters(project: SetupProject, draftStarters: readonly Starter[]): Promise<void> {
  return writeProjectSetup(project, { scope: 'shared', lists: { draftStarters: [...draftStarters] } })
}
