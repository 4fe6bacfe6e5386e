/*
 * Loads the sidebar's view from browser storage when the module is first run and sends every
 * exported edit through one function, which sets the store, writes the changed fields and, for
 * collapsed projects, starts a delayed save into the projects store. The other way round, the
 * flags of the server's projects are copied in when its snapshot arrives. The save timer ties the
 * two together: while it is set, a local edit is still waiting and the server's flags are not
 * taken.
 */
import { z } from 'zod'
import { create } from 'zustand'
import { toggleSetMember } from '../lib/collections'
import { registerRuntimeReset } from '../runtime/switch-reset'
import { readJson, writeText } from '../runtime/browser-storage'
import { useProjectsStore } from '../sessions/projects/projects-store'
import { activityKeys, type ActivityKey, type SidebarGroupKey } from './model/sidebar-group'

/** What is collapsed in the sidebar, and how the groups are ordered. The device keeps it; the collapsed projects also the server. */
export type ProjectViewState = {
  collapsedProjects: ReadonlySet<string>
  collapsedGroups: ReadonlySet<SidebarGroupKey>
  collapsedActivities: ReadonlySet<string>
  /** Ids of groups, by project. */
  groupOrderByProject: ReadonlyMap<string, readonly string[]>
}

const storageKeys: Record<keyof ProjectViewState, string> = {
  collapsedProjects: 'mv.sessions.projectCollapse',
  collapsedGroups: 'mv.sessions.groupCollapse',
  collapsedActivities: 'mv.sessions.activityCollapse',
  groupOrderByProject: 'mv.sessions.groupOrder',
}

/**
 * One entry that is no string empties the whole list, as does a missing or malformed value, so
 * loading does not throw on the shape of what was stored.
 */
const storedList = z.array(z.string()).catch([])

/**
 * In the group order a bad list costs only its own project: {"a":["x"],"b":5} gives a its order
 * and b an empty one.
 */
export const useProjectViewStore = create<ProjectViewState>()(() => ({
  collapsedProjects: new Set(storedList.parse(readJson(storageKeys.collapsedProjects))),
  collapsedGroups: new Set(storedList.parse(readJson(storageKeys.collapsedGroups))),
  collapsedActivities: new Set(storedList.parse(readJson(storageKeys.collapsedActivities))),
  groupOrderByProject: new Map(Object.entries(z.record(z.string(), storedList).catch({}).parse(readJson(storageKeys.groupOrderByProject)))),
}))

const get = useProjectViewStore.getState

function change(changed: Partial<ProjectViewState>): void {
  useProjectViewStore.setState(changed)
  for (const [field, value] of Object.entries(changed)) {
    // JSON.stringify would turn a Set or a Map into {}, so a Set is written as an array and a Map
    // as an object, the shapes that loading expects.
    writeText(storageKeys[field as keyof ProjectViewState], JSON.stringify(value instanceof Map ? Object.fromEntries(value) : [...value]))
  }
  if (changed.collapsedProjects) scheduleSave()
}

export const toggleProject = (projectId: string) => change({ collapsedProjects: toggleSetMember(get().collapsedProjects, projectId) })
export const toggleGroup = (key: SidebarGroupKey) => change({ collapsedGroups: toggleSetMember(get().collapsedGroups, key) })
export const toggleActivity = (key: ActivityKey) => change({ collapsedActivities: toggleSetMember(get().collapsedActivities, key) })

/**
 * Checks before it toggles, since toggling something open would collapse it.
 */
export function unfold({ project, group, activity }: { project?: string; group?: SidebarGroupKey; activity?: ActivityKey }): void {
  const { collapsedProjects, collapsedGroups, collapsedActivities } = get()
  if (project && collapsedProjects.has(project)) toggleProject(project)
  if (group && collapsedGroups.has(group)) toggleGroup(group)
  if (activity && collapsedActivities.has(activity)) toggleActivity(activity)
}

/**
 * The groups are cleared, not collapsed, so a project that is opened afterwards shows its groups
 * unfolded.
 */
export function collapseAll(): void {
  const collapsedProjects = new Set(useProjectsStore.getState().projects.map(({ id }) => id))
  change({ collapsedProjects, collapsedGroups: new Set(), collapsedActivities: new Set(activityKeys) })
}

export function expandAll(): void {
  change({ collapsedProjects: new Set(), collapsedGroups: new Set(), collapsedActivities: new Set() })
}

export function setGroupOrder(projectId: string, groupIds: readonly string[]): void {
  // Works on a copy, so the map in the store is not changed in place and selectors see a new one.
  change({ groupOrderByProject: new Map(get().groupOrderByProject).set(projectId, groupIds) })
}

// ---- the server's copy

const saveDelay = 700
let saveTimer: ReturnType<typeof setTimeout> | undefined

function cancelSave(): void {
  clearTimeout(saveTimer)
  // clearTimeout leaves the variable as it was, and a value left in it would keep blocking the
  // adoption below.
  saveTimer = undefined
}

/** Through the projects store, which knows what of the list has not reached the server yet. */
function scheduleSave(): void {
  // Each edit starts the wait again: edits at 0 and 500 ms lead to one save at 1200 ms, with the
  // state read at that moment.
  cancelSave()
  saveTimer = setTimeout(() => {
    const { collapsedProjects } = get()
    useProjectsStore.getState().editProjects((projects) =>
      projects.map((project) => {
        const sidebarCollapsed = collapsedProjects.has(project.id)
        // A project without the flag counts as open, and one whose flag already agrees keeps its
        // identity.
        return sidebarCollapsed === Boolean(project.sidebarCollapsed) ? project : { ...project, sidebarCollapsed }
      }),
    )
    // Comes after the edit, so the timer still counts as pending while editProjects runs.
    cancelSave()
  }, saveDelay)
}

/** A device that is new to the server learns what is collapsed together with the projects. */
function adoptCollapsedProjects(): void {
  const { hasServerSnapshot, projects } = useProjectsStore.getState()
  if (!hasServerSnapshot || saveTimer !== undefined) return
  const collapsedProjects = new Set(projects.filter(({ sidebarCollapsed }) => sidebarCollapsed).map(({ id }) => id))
  // Bypasses change, which would schedule a save of what has just come from the server.
  useProjectViewStore.setState({ collapsedProjects })
  writeText(storageKeys.collapsedProjects, JSON.stringify([...collapsedProjects]))
}

// The server may have answered before the sidebar was loaded.
adoptCollapsedProjects()
// Tried only while the previous state had no snapshot, so later changes to the projects do not
// overwrite what is collapsed here.
useProjectsStore.subscribe((_state, previous) => !previous.hasServerSnapshot && adoptCollapsedProjects())

// A save left waiting would otherwise run after the reset, on whatever projects the store holds by
// then.
registerRuntimeReset('caches', cancelSave)
