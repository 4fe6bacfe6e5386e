import { oneAtATime } from '../../lib/in-turn'
import { captureRuntime } from '../../runtime/runtime-guard'
import { loadProjectDraftStarters, saveProjectDraftStarters, saveSharedDraftStarters } from '../../sessions/projects/project-setup'
import { type DraftPresetRef, isSameDraftPreset } from '../../shell/draft-presets'

export type ProjectStarters = { shared: DraftPresetRef[]; personal: DraftPresetRef[] }

export type ListChange = (list: DraftPresetRef[]) => DraftPresetRef[]

export const holdsStarter = (list: readonly DraftPresetRef[], ref: DraftPresetRef) => list.some((held) => isSameDraftPreset(held, ref))

// Each answers the list itself when there is nothing to change.

export const adding =
  (ref: DraftPresetRef): ListChange =>
  (list) =>
    holdsStarter(list, ref) ? list : [...list, ref]

export const removing =
  (ref: DraftPresetRef): ListChange =>
  (list) => {
    return holdsStarter(list, ref) ? list.filter((held) => !isSameDraftPreset(held, ref)) : list
  }

export const moving =
  (ref: DraftPresetRef, over: DraftPresetRef): ListChange =>
  (list) => {
    const from = list.findIndex((held) => isSameDraftPreset(held, ref))
    const to = list.findIndex((held) => isSameDraftPreset(held, over))
    return from < 0 || to < 0 || from === to ? list : list.toSpliced(from, 1).toSpliced(to, 0, ref)
  }

export type ProjectChange = { shared?: ListChange; personal?: ListChange }

const inTurn = oneAtATime()

/** Changes the lists as the server has them now, one change after the other. Writes nothing when they can't be read. */
export function changeProjectStarters(project: { id: string; path: string }, change: ProjectChange): Promise<ProjectStarters> {
  const runtime = captureRuntime()
  return inTurn(async () => {
    runtime.assertCurrent()
    const stored = await loadProjectDraftStarters(project)
    const shared = change.shared?.(stored.shared) ?? stored.shared
    const personal = change.personal?.(stored.personal) ?? stored.personal
    runtime.assertCurrent()
    if (shared !== stored.shared) await saveSharedDraftStarters(project, shared)
    runtime.assertCurrent()
    if (personal !== stored.personal) await saveProjectDraftStarters(project, personal)
    return { shared, personal }
  })
}

/** Waits for the changes that are on their way: between two of them a starter may be in neither list. */
export function readChangedStarters(project: { id: string; path: string }): Promise<ProjectStarters> {
  return changeProjectStarters(project, {})
}
