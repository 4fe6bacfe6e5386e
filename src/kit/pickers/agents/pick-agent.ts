import { setAgent } from '../../../config/choices/choose-agent'
import { useSelectionStore } from '../../../config/choices/selection-store'
import { readWindowChoice, rememberSessionChoice } from '../../../config/choices/send-choice'
import { getShortcutBinding } from '../../../shell/shortcuts/actions'
import { normalizeShortcutBinding } from '../../../shell/shortcuts/binding'
import { matchesShortcut } from '../../../shell/shortcuts/matching'
import { useUIStore } from '../../../shell/ui-store'

/** Makes it the window's agent. The session comes back to the model and variant that show afterwards, which the agent may have brought. */
export function pickWindowAgent(sessionId: string | null, name: string): void {
  if (sessionId) useSelectionStore.getState().pickSessionAgent(sessionId, name)
  setAgent(name)
  const choice = readWindowChoice()
  if (sessionId && choice) rememberSessionChoice(sessionId, choice, { isWindowChoice: true })
}

/** Together with Shift the keys that change the agent step back, unless Shift is one of them. */
export function isPreviousAgentKey(event: Parameters<typeof matchesShortcut>[0]): boolean {
  const binding = readAgentBinding(useUIStore.getState())
  return !binding.includes('shift') && matchesShortcut(event, normalizeShortcutBinding(`shift+${binding}`))
}

function readAgentBinding({ shortcutOverrides }: Pick<ReturnType<typeof useUIStore.getState>, 'shortcutOverrides'>): string {
  return normalizeShortcutBinding(getShortcutBinding('cycle_agent', shortcutOverrides))
}

/** Whether Tab changes the agent. It then doesn't leave the message field, which has to say so. */
export function useAgentOnTab(): boolean {
  return useUIStore((state) => readAgentBinding(state) === 'tab')
}
