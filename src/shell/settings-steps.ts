import { countLayerEntries } from './history-places'

// Every page of the settings that somebody opens is an entry of the browser's history, and on a phone also what is chosen from a
// page's list. Each entry knows how many lie between it and the place from which the settings were opened, and which page came
// before it.

type SettingsStep = { settingsSteps: number; settingsFrom: string | null }

function readStep(): Partial<SettingsStep> {
  return (history.state as Partial<SettingsStep> | null) ?? {}
}

/** What the next entry has to know. */
export function nextSettingsStep(): SettingsStep {
  return { settingsSteps: (readStep().settingsSteps ?? 0) + 1, settingsFrom: new URLSearchParams(location.search).get('settings') }
}

/** How many entries lead out of the settings; 0: there is no other place to go back to. */
export function countStepsOutOfSettings(): number {
  const { settingsSteps = 0 } = readStep()
  const steps = settingsSteps && settingsSteps + countLayerEntries()
  // Browsers forget the oldest entries.
  return steps < history.length ? steps : 0
}

/** Whether Back leads to this page of the settings. */
export function cameFromSettingsPage(page: string): boolean {
  return readStep().settingsFrom === page && countStepsOutOfSettings() > 0
}
