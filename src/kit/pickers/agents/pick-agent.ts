import { setAgent } from '../../../config/choices/choose-agent'
import { useSelectionStore } from '../../../config/choices/selection-store'
import { readWindowChoice, rememberSessionChoice } from '../../../config/choices/send-choice'
import { getShortcutBinding } from '../../../shell/shortcuts/actions'
import { normalizeShortcutBinding } from '../../../shell/shortcuts/binding'
import { matchesShortcut } from '../../../shell/shortcuts/matching'
import { useUIStore } from '../../../shell/ui-store'
import { isSessionChoiceReady } from '../use-session-selection'

/** Makes it the window's agent. The session comes back to the model and variant that show afterwards, which the agent may have brought. */
export function pickWindowAgent(sessionId: string | null, name: string): void {
  // Until then the model that shows is none of the session's, which brings its own.
  const isOwnShown = sessionId === null || isSessionChoiceReady(sessionId)
  if (sessionId) useSelectionStore.getState().pickSessionAgent(sessionId, name, isOwnShown)
  setAgent(name, { keepModel: !isOwnShown })
  const choice = readWindowChoice()
  if (sessionId && choice && isOwnShown) rememberSessionChoice(sessionId, choice, { isWindowChoice: true })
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
