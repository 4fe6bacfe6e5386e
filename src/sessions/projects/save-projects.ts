import { z } from 'zod'
import { applyProjectsChanges, projectsChangesRequest, type ProjectsChange } from '../../contract/projects'
import { translateNow } from '../../i18n/translate-now'
import { randomId } from '../../lib/random-id'
import { readJson, removeText, writeText } from '../../runtime/browser-storage'
import { callServer, ServerCallError } from '../../runtime/call-server'
import { onRuntimeEndpointWillChange } from '../../runtime/endpoint'
import { forgetLoadedSettings } from '../../runtime/settings/loading'
import { settingsJournal } from '../../runtime/settings/mutation-journal'
import { reportSettingsSaveState } from '../../runtime/settings/settings-record'
import { registerPageHideFlush } from '../../runtime/storage'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { isSameContent } from '../../sync/same-content'
import { toast } from '../../ui/toast'
import { runtimeMemoryKey } from '../worktrees/persisted-worktrees'
import type { ProjectRecord } from './project-records'

// The user's changes of the list of projects on their way to the server. Other windows change the list, too, so single changes
// are sent, and what the server tells meanwhile is shown with those that it can't know yet.

export type ProjectList = { projects: readonly ProjectRecord[]; activeProjectId: string | null }

/** What leads from one list to the other. */
export function describeProjectChanges(before: ProjectList, after: ProjectList): ProjectsChange[] {
  const held = new Map(before.projects.map((project) => [project.id, project]))
  const left = new Set(after.projects.map(({ id }) => id))
  const changes: ProjectsChange[] = before.projects.flatMap(({ id }) => (left.has(id) ? [] : { type: 'remove', id }))
  for (const project of after.projects) {
    const former = held.get(project.id)
    if (!former) changes.push({ type: 'add', project })
    else if (former !== project) changes.push({ type: 'edit', id: project.id, ...describeEdit(former, project) })
  }
  const { projects } = applyProjectsChanges(before, changes)
  const ids = after.projects.map(({ id }) => id)
  if (projects.some(({ id }, index) => id !== ids[index])) changes.push({ type: 'sort', ids })
  if (before.activeProjectId !== after.activeProjectId) changes.push({ type: 'activate', id: after.activeProjectId })
  return changes
}

function describeEdit(former: ProjectRecord, project: ProjectRecord) {
  const known: Record<string, unknown> = former
  const set = Object.fromEntries(Object.entries(project).filter(([field, value]) => !isSameContent(value, known[field])))
  return { set, unset: Object.keys(former).filter((field) => !(field in project)) }
}

type Unsaved = { id: string; change: ProjectsChange }

const unsavedSchema = z.array(z.object({ id: z.string(), change: projectsChangesRequest.shape.changes.element }))

/** By server. The tab has them, too, for after a reload. */
const unsaved = new Map<string, readonly Unsaved[]>()
/** The changes whose answer is awaited. */
let sent: readonly Unsaved[] | null = null

const storageKey = (server: string) => `mv.sessions.unsaved-projects:${server}`

function listUnsaved(server = runtimeMemoryKey()): readonly Unsaved[] {
  if (!unsaved.has(server)) {
    const stored = unsavedSchema.safeParse(readJson(storageKey(server), 'sessionStorage'))
    unsaved.set(server, stored.success ? stored.data : [])
  }
  return unsaved.get(server)!
}

function keepUnsaved(server: string, list: readonly Unsaved[]): void {
  unsaved.set(server, list)
  if (list.length > 0) writeText(storageKey(server), JSON.stringify(list), 'sessionStorage')
  else removeText(storageKey(server), 'sessionStorage')
}

function forgetUnsaved(server: string, settled: readonly Unsaved[]): void {
  const ids = new Set(settled.map(({ id }) => id))
  keepUnsaved(
    server,
    listUnsaved(server).filter(({ id }) => !ids.has(id)),
  )
}

/** What the server tells, with the changes that may not have reached it. */
export function withUnsavedChanges(told: ProjectList): ProjectList {
  return applyProjectsChanges(
    told,
    listUnsaved().map(({ change }) => change),
  )
}

/** `readList`: the list as the window shows it by then. */
export function saveProjectChanges(changes: readonly ProjectsChange[], readList: () => ProjectList): void {
  keepUnsaved(runtimeMemoryKey(), [...listUnsaved(), ...changes.map((change) => ({ id: randomId(), change }))])
  void sendUnsavedChanges(readList)
}

/** One request after the other. What did not arrive goes along with the next change, or when the server answers again. */
export async function sendUnsavedChanges(readList: () => ProjectList, mostAtOnce = Infinity): Promise<void> {
  const server = runtimeMemoryKey()
  const own = listUnsaved(server).slice(0, mostAtOnce)
  if (sent || own.length === 0) return
  sent = own
  reportSettingsSaveState('saving')
  const failure = await send(server, own)
  // The window has gone to another server.
  if (sent !== own) return
  sent = null
  // Whoever else refuses stands before the server, or lets nobody change anything for the moment.
  const isRefused = failure instanceof ServerCallError && (failure.status === 400 || failure.status === 413)
  if (failure && !isRefused) return reportSettingsSaveState('error')
  // One change that the server will never take must not keep the others from it.
  if (isRefused && own.length > 1) return sendUnsavedChanges(readList, 1)
  if (isRefused) {
    forgetUnsaved(server, own)
    toast.failure(translateNow('projects.toast.notSaved'), failure)
  }
  reportSettingsSaveState(isRefused ? 'error' : 'saved')
  // Settings that were asked for before this don't know of it.
  const { projects, activeProjectId } = readList()
  if (!isRefused) settingsJournal.record({ projects: [...projects], activeProjectId })
  forgetLoadedSettings()
  await sendUnsavedChanges(readList, mostAtOnce)
}

/** Answers why it failed. */
async function send(server: string, changes: readonly Unsaved[], options: { keepalive?: boolean } = {}): Promise<unknown> {
  const body = { changes: changes.map(({ change }) => change) }
  try {
    await callServer('/api/projects/changes', z.object({ success: z.literal(true) }), { ...options, method: 'POST', body })
  } catch (failure) {
    return failure
  }
  forgetUnsaved(server, changes)
  return undefined
}

/** Also what waits for its turn. The server does nothing twice. */
function sendAtOnce(): void {
  if (listUnsaved().length > 0) void send(runtimeMemoryKey(), listUnsaved(), { keepalive: true })
}

registerPageHideFlush(sendAtOnce)
if (typeof window !== 'undefined') onRuntimeEndpointWillChange(sendAtOnce)
registerRuntimeReset('caches', () => {
  sent = null
})
