import { applyProjectsChanges, type ProjectsChange } from '../../contract/projects'
import { onRuntimeEndpointWillChange } from '../../runtime/endpoint'
import { runtimeFetch } from '../../runtime/request'
import { forgetLoadedSettings } from '../../runtime/settings/loading'
import { settingsJournal } from '../../runtime/settings/mutation-journal'
import { reportSettingsSaveState } from '../../runtime/settings/settings-record'
import { registerPageHideFlush } from '../../runtime/storage'
import { registerRuntimeReset } from '../../runtime/switch-reset'
import { isSameContent } from '../../sync/same-content'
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

let unsaved: ProjectsChange[] = []
/** The changes whose answer is awaited. */
let sent: readonly ProjectsChange[] | null = null

/** What the server tells, with the changes that may not have reached it. */
export function withUnsavedChanges(told: ProjectList): ProjectList {
  return applyProjectsChanges(told, unsaved)
}

/** `readList`: the list as the window shows it by then. */
export function saveProjectChanges(changes: readonly ProjectsChange[], readList: () => ProjectList): void {
  unsaved.push(...changes)
  void sendUnsavedChanges(readList)
}

/** One request after the other. What did not arrive goes along with the next change, or when the server answers again. */
export async function sendUnsavedChanges(readList: () => ProjectList): Promise<void> {
  if (sent || unsaved.length === 0) return
  const own = (sent = [...unsaved])
  reportSettingsSaveState('saving')
  const isOver = await send(own)
  // The window has gone to another server, whose changes these are not.
  if (sent !== own) return
  sent = null
  reportSettingsSaveState(isOver ? 'saved' : 'error')
  if (!isOver) return
  unsaved = unsaved.slice(own.length)
  // Settings that were asked for before this don't know of it.
  const { projects, activeProjectId } = readList()
  settingsJournal.record({ projects: [...projects], activeProjectId })
  forgetLoadedSettings()
  await sendUnsavedChanges(readList)
}

/** Answers whether there is nothing left to try: also what the server refuses won't get better. */
async function send(changes: readonly ProjectsChange[]): Promise<boolean> {
  const options = { method: 'POST', headers: { 'Content-Type': 'application/json' }, keepalive: true }
  try {
    const response = await runtimeFetch('/api/projects/changes', { ...options, body: JSON.stringify({ changes }) })
    if (!response.ok) console.warn('The server refused a change of the projects:', response.status)
    return response.status < 500
  } catch {
    return false
  }
}

/** Also what waits for its turn. The server does nothing twice. */
function sendAtOnce(): void {
  if (unsaved.length > 0) void send(unsaved)
}

registerPageHideFlush(sendAtOnce)
if (typeof window !== 'undefined') onRuntimeEndpointWillChange(sendAtOnce)
registerRuntimeReset('caches', () => {
  unsaved = []
  sent = null
})
