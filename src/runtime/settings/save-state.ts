import { hasFailedSettings } from './unsaved-changes'

/** What the settings page shows about saving. */
export type SettingsSaveState = 'idle' | 'saving' | 'error'
export type SettingsSaveReport = 'saving' | 'saved' | 'error'

const errorDuration = 6_000

let state: SettingsSaveState = 'idle'
let errorTimer: ReturnType<typeof setTimeout> | undefined
const listeners = new Set<() => void>()

export function getSettingsSaveState(): SettingsSaveState {
  return state
}

export function subscribeToSettingsSaveState(listener: () => void): () => void {
  listeners.add(listener)
  return () => listeners.delete(listener)
}

/** An error stays visible while there is something that could not be saved, and else for a while. */
export function reportSaveState(report: SettingsSaveReport): void {
  clearTimeout(errorTimer)
  const previous = state
  state = report !== 'saved' ? report : hasFailedSettings() ? 'error' : 'idle'
  if (state !== previous) for (const listener of listeners) listener()
  if (report === 'error' && !hasFailedSettings()) errorTimer = setTimeout(() => reportSaveState('saved'), errorDuration)
  globalThis.window?.dispatchEvent(new CustomEvent('morvalen:settings-save-state', { detail: report }))
}
