import type { DraftStarter } from '../contract/settings'
import { capitalize } from '../lib/capitalize'
import { updateSettings } from '../runtime/settings/settings-record'
import { useUIStore } from './ui-store'

// What a new chat offers to begin with.

export const draftPresets = [
  { name: 'explore', icon: 'compass-3', labelKey: 'chat.draftPresets.explore.label', command: '/explore' },
  { name: 'catch-up', icon: 'history', labelKey: 'chat.draftPresets.catchup.label', command: '/catch-up' },
  { name: 'weigh', icon: 'scales-3', labelKey: 'chat.draftPresets.weigh.label', command: '/weigh' },
  { name: 'plan-feature', icon: 'survey', labelKey: 'chat.draftPresets.plan.label', command: '/plan-feature' },
  { name: 'craft-goal', icon: 'target', labelKey: 'chat.draftPresets.craftGoal.label', command: '/craft-goal' },
  { name: 'schedule-task', icon: 'calendar-schedule', labelKey: 'chat.draftPresets.scheduleTask.label', command: '/schedule-task' },
  { name: 'debug', icon: 'bug', labelKey: 'chat.draftPresets.debug.label', command: '/debug' },
  { name: 'review', icon: 'search-eye', labelKey: 'chat.draftPresets.review.label', command: '/workspace-review' },
] as const

export type DraftPreset = (typeof draftPresets)[number]
/** A preset, or a command or skill of the user's own. */
export type DraftPresetRef = DraftStarter

export function getDraftPreset(name: string): DraftPreset | null {
  return draftPresets.find((preset) => preset.name === name) ?? null
}

export function defaultDraftPresetRefs(): DraftPresetRef[] {
  return draftPresets.map(({ name }) => ({ type: 'command', name }))
}

/** The icon of something that is no preset. */
export function draftStarterIcon(type: DraftPresetRef['type']): string {
  return type === 'skill' ? 'book-open' : 'terminal-box'
}

export function draftPresetKey({ type, name }: DraftPresetRef): string {
  return `${type}:${name}`
}

export function isSameDraftPreset(left: DraftPresetRef, right: DraftPresetRef): boolean {
  return draftPresetKey(left) === draftPresetKey(right)
}

/**
 * Shows and saves the user's list. The two flags say that it was made with the newer presets in view: without them a
 * preset that the user removed would come back.
 */
export function saveDraftStarters(draftStarters: DraftPresetRef[]): ReturnType<typeof updateSettings> {
  useUIStore.getState().setDraftStarters(draftStarters)
  return updateSettings({ draftStarters, draftStartersCraftGoalAdded: true, draftStartersScheduleTaskAdded: true })
}

/** "/plan-feature" reads "Plan feature". */
export function formatCommandLabel(name: string): string {
  const words = name.replace(/^\//, '').replace(/[-_]+/g, ' ').replace(/\s+/g, ' ').trim()
  return capitalize(words) || name
}
